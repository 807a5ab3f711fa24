#pragma once

#include <span>
#include <string>
#include <vector>

#include "client/keys/controller_key_custody.h"

namespace quillomar::client {

/// What an account's controllers sign to change who they are.
struct ControllerChangeRequest {
    std::string account_id;
    std::string authorizing_decision_id;
    std::uint64_t from_controller_state_epoch = 0;
    std::uint64_t target_controller_state_epoch = 0;  ///< the next one
    std::uint64_t issued_at_ms = 0;
    std::uint64_t not_before_ms = 0;
    std::uint64_t not_after_ms = 0;
    std::vector<crypto::CanonicalPublicKey> proposed_controllers = {};
    std::vector<std::string> extra_fields = {};  ///< there are none that could be signed
};

struct ControllerChangeArtifact {
    static constexpr std::string_view kDomain = "ZQ-controller-change-auth-v1";

    Bytes body;  ///< the same bytes for the same request, in whatever order the controllers are given
    crypto::Hash body_sha256{};
    Bytes signature_set;
    std::vector<crypto::Hash> signer_pubkey_digests;  ///< ascending
};

/// As the UI is told it.
struct ControllerChangeError {
    std::string code;
    std::string message;
};

std::expected<ControllerChangeArtifact, ControllerChangeError> build_controller_change_artifact(
    const ControllerChangeRequest& request, std::span<const ControllerKeyCustody* const> signers);

}  // namespace quillomar::client
