#pragma once

#include "base/result.h"
#include "client/bridge/trust_records.h"

namespace quillomar::client::bridge {

/// Signs a change of the account's controllers with this computer's controller key.
std::expected<ControllerChangeArtifactExportDto, TrustBridgeErrorInfo>
trust_export_controller_change_artifact(const ControllerChangeArtifactRequestDto& request,
                                        std::int64_t key_session);

}  // namespace quillomar::client::bridge
