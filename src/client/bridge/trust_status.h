#pragma once

#include "base/result.h"
#include "client/bridge/trust_records.h"

namespace quillomar::client::bridge {

/// What the trust state of this computer holds.
std::expected<TrustLocalStatus, TrustBridgeErrorInfo> trust_local_status();

/// A proof for the account service that this device has its controller key.
std::expected<DevicePopSignature, TrustBridgeErrorInfo> trust_sign_device_pop(const std::string& account_id,
                                                                              const std::string& challenge,
                                                                              std::int64_t key_session);

}  // namespace quillomar::client::bridge
