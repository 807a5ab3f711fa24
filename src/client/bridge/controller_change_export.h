#pragma once

#include "client/bridge/trust_records.h"

namespace quillomar::client {

struct ControllerChangeArtifactRequestDto {
    std::string account_id;
    std::string authorizing_decision_id;
    std::int64_t from_controller_state_epoch = 0;
    std::int64_t target_controller_state_epoch = 0;
    std::int64_t issued_at_ms = 0;
    std::int64_t not_before_ms = 0;
    std::int64_t not_after_ms = 0;
    std::string client_reference;  ///< given back, not signed
    std::vector<std::string> proposed_controller_pubkeys;
    std::vector<std::string> extra_fields;
};

struct ControllerChangeArtifactExportDto {
    std::string signature_domain;
    std::string canonical_body_hex;
    std::string canonical_hash_hex;
    std::string signature_set_hex;
    std::vector<std::string> signer_pubkey_digests;
    std::string authorizing_decision_id;
    std::int64_t from_controller_state_epoch = 0;
    std::int64_t target_controller_state_epoch = 0;
    std::string client_reference;
};

/// Signs a change of the account's controllers with this computer's controller key.
std::expected<ControllerChangeArtifactExportDto, TrustBridgeErrorInfo>
trust_export_controller_change_artifact(const ControllerChangeArtifactRequestDto& request,
                                        std::int64_t key_session);

}  // namespace quillomar::client
