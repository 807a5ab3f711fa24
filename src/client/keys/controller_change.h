#pragma once

#include <span>
#include <string>
#include <vector>

#include "client/keys/controller_key_custody.h"

namespace quillomar::client {

/// A change of the account's controllers, which they must sign.
struct ControllerChangeRequest {
    std::string account_id;
    std::string authorizing_decision_id;
    std::uint64_t from_controller_state_epoch = 0;
    std::uint64_t target_controller_state_epoch = 0;  ///< from_controller_state_epoch + 1
    std::uint64_t issued_at_ms = 0;
    std::uint64_t not_before_ms = 0;
    std::uint64_t not_after_ms = 0;
    std::vector<crypto::CanonicalPublicKey> proposed_controllers = {};
    std::vector<std::string> extra_fields = {};  ///< must be empty, because unknown fields can't be signed
};

struct ControllerChangeArtifact {
    static constexpr std::string_view kDomain = "ZQ-controller-change-auth-v1";

    Bytes body;  ///< independent of the order of the proposed controllers
    crypto::Hash body_sha256{};
    Bytes signature_set;
    std::vector<crypto::Hash> signer_pubkey_digests;  ///< ascending
};

/// An error for the user interface.
struct ControllerChangeError {
    std::string code;
    std::string message;
};

std::expected<ControllerChangeArtifact, ControllerChangeError> build_controller_change_artifact(
    const ControllerChangeRequest& request, std::span<const ControllerKeyCustody* const> signers);

}  // namespace quillomar::client
