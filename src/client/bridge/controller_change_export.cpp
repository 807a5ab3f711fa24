#include "client/bridge/controller_change_export.h"

#include "base/hex.h"
#include "client/keys/controller_change.h"
#include "client/trust/controller_custody.h"
#include "client/trust/trust_errors.h"
#include "client/trust/trust_state.h"

namespace quillomar::client::bridge {
namespace {

using Error = TrustBridgeErrorInfo;

std::expected<ControllerChangeRequest, Error> request_of(const ControllerChangeArtifactRequestDto& request) {
    // Numbers cross the bridge signed and are meant as the unsigned ones of the same bits.
    ControllerChangeRequest change{
        .account_id = request.account_id,
        .authorizing_decision_id = request.authorizing_decision_id,
        .from_controller_state_epoch = static_cast<std::uint64_t>(request.from_controller_state_epoch),
        .target_controller_state_epoch = static_cast<std::uint64_t>(request.target_controller_state_epoch),
        .issued_at_ms = static_cast<std::uint64_t>(request.issued_at_ms),
        .not_before_ms = static_cast<std::uint64_t>(request.not_before_ms),
        .not_after_ms = static_cast<std::uint64_t>(request.not_after_ms),
        .extra_fields = request.extra_fields};
    TRY(change.proposed_controllers,
        parse_trust_arrays<crypto::CanonicalPublicKey>(request.proposed_controller_pubkeys));
    return change;
}

/// The stored key, whatever is wrong with it told as trust calls do.
std::expected<LoadedCustody, Error> custody_for_export(const std::string& account_id, std::uint64_t session) {
    TRY(const TrustState state, trust_state());
    if (!state.controller) {
        return trust_error("backend_unavailable", "no persisted controller key is available");
    }
    if (account_id != state.controller->account_id) {
        return trust_error("account_mismatch",
                           "persisted controller key account does not match export request");
    }
    if (state.controller_sealed_blob.empty()) {
        return fail(from_controller_key_error(transport::ControllerKeyCustodyError::BlobMissing));
    }
    TRY(const StoredControllerKey stored, stored_key_of(*state.controller, state.controller_sealed_blob));
    auto custody = load_controller_key_for_session(stored, session);
    if (!custody) return fail(from_controller_key_error(custody.error()));
    return *std::move(custody);
}

}  // namespace

std::expected<ControllerChangeArtifactExportDto, Error> trust_export_controller_change_artifact(
    const ControllerChangeArtifactRequestDto& request, std::int64_t key_session) {
    TRY(const std::uint64_t session, current_key_session(key_session));
    TRY_DO(require_controller_hardware());
    TRY(const ControllerChangeRequest change, request_of(request));
    TRY(const LoadedCustody custody, custody_for_export(request.account_id, session));
    const ControllerKeyCustody* const signers[] = {custody.get()};
    const auto artifact = build_controller_change_artifact(change, signers);
    if (!artifact) return trust_error(artifact.error().code, artifact.error().message);

    ControllerChangeArtifactExportDto exported{
        .signature_domain = std::string(ControllerChangeArtifact::kDomain),
        .canonical_body_hex = base::to_hex(artifact->body),
        .canonical_hash_hex = base::to_hex(artifact->body_sha256),
        .signature_set_hex = base::to_hex(artifact->signature_set),
        .signer_pubkey_digests = {},
        .authorizing_decision_id = request.authorizing_decision_id,
        .from_controller_state_epoch = request.from_controller_state_epoch,
        .target_controller_state_epoch = request.target_controller_state_epoch,
        .client_reference = request.client_reference};
    for (const crypto::Hash& digest : artifact->signer_pubkey_digests) {
        exported.signer_pubkey_digests.push_back(base::to_hex(digest));
    }
    return exported;
}

}  // namespace quillomar::client::bridge
