#include "client/bridge/trust_calls.h"

#include "base/hex.h"
#include "client/account/registration.h"
#include "client/bridge/account_sessions.h"
#include "client/keys/controller_change.h"
#include "client/trust/account_keys.h"
#include "client/trust/controller_custody.h"
#include "client/trust/controller_enrollment.h"
#include "client/trust/trust_errors.h"
#include "client/trust/trust_snapshots.h"
#include "client/trust/trust_state.h"

namespace quillomar::client::bridge {
namespace {

using Error = TrustBridgeErrorInfo;
using crypto::CanonicalPublicKey;

std::expected<canonical::TrustSnapshotBody, Error> body_of(const TrustSnapshotBundle& bundle) {
    canonical::TrustSnapshotBody body{.epoch = bundle.epoch,
                                      .version = bundle.version,
                                      .account_id = bundle.account_id,
                                      .acl_version = bundle.acl_version,
                                      .issued_at_ms = bundle.issued_at_ms,
                                      .expires_at_ms = bundle.expires_at_ms,
                                      .account_key_id = bundle.account_key_id,
                                      .controller_keys = {}};
    if (!bundle.controller_pubkeys.empty()) {
        TRY(body.controller_keys, parse_trust_arrays<CanonicalPublicKey>(bundle.controller_pubkeys));
    } else if (!bundle.controller_pubkey_digests.empty()) {
        TRY(body.controller_keys, parse_trust_arrays<crypto::Hash>(bundle.controller_pubkey_digests));
    } else {
        return trust_error("invalid_bundle",
                           "snapshot must include full controller public keys or explicit digests-only data");
    }
    TRY(body.signing_key, parse_trust_array<CanonicalPublicKey>(bundle.signer_pubkey));
    TRY(body.signature, parse_trust_array<crypto::Signature>(bundle.signature));
    return body;
}

Outcome<Error> verify(const TrustSnapshotBundle& bundle) {
    TRY(const auto snapshot, body_of(bundle));
    return accept_trust_snapshot(snapshot, bundle.bootstrap, bundle.now_ms);
}

std::expected<ControllerChangeRequest, Error> request_of(const ControllerChangeArtifactRequestDto& request) {
    // The interface only has signed numbers. They represent unsigned numbers with the same bits.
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

}  // namespace

std::expected<TrustLocalStatus, Error> trust_local_status() {
    TRY(TrustState state, trust_state());
    return TrustLocalStatus{
        .has_controller_key = state.controller.has_value(),
        .controller_key = std::move(state.controller),
        .enrollment = std::move(state.enrollment),
        .latch = std::move(state.latch),
        .verified_controller_count = static_cast<std::int32_t>(state.verified_controller_pubkeys.size())};
}

TrustSnapshotVerifyResult trust_verify_snapshot(const TrustSnapshotBundle& bundle) {
    const auto verified = verify(bundle);
    if (!verified) {
        return {.summary = TrustVerificationSummary{.result = "FAIL", .errors = {verified.error().message}},
                .error = verified.error()};
    }
    return {.summary = TrustVerificationSummary{.result = "PASS",
                                                .account_id = bundle.account_id,
                                                .snapshot_epoch = static_cast<std::int64_t>(bundle.epoch)}};
}

TrustLatchImportResult trust_import_latch(const TrustLatchBundle& latch) {
    const auto imported = import_trust_latch(latch);
    if (!imported) return {.error = imported.error()};
    return {.accepted = true, .latch = *imported};
}

std::string trust_use_account(const std::string& account_id) {
    return use_account_keys(account_id).value_or("").string();
}

bool trust_leave_shared_device_key() { return leave_shared_device_key().has_value(); }

std::int64_t trust_controller_key_session() {
    const std::uint64_t ticket = SigningSessions::instance().ticket();
    return std::in_range<std::int64_t>(ticket) ? static_cast<std::int64_t>(ticket) : -1;
}

void trust_forget_unlocked_controller_keys() { SigningSessions::instance().forget_unlocked_keys(); }

void trust_refuse_controller_key_signing() { (void)SigningSessions::instance().shut_down(0s); }

bool trust_shutdown_controller_keys() { return SigningSessions::instance().shut_down(2s); }

std::expected<ControllerKeyRecoveryResult, Error> trust_regenerate_unusable_controller_key(
    const std::string& account_id, const std::string& device_label) {
    TRY(ReplacedControllerKey replaced, replace_unusable_controller_key(account_id, device_label));
    return ControllerKeyRecoveryResult{std::move(replaced.summary), std::move(replaced.stale_backup_path)};
}

std::expected<DevicePopSignature, Error> trust_sign_device_pop(const std::string& account_id,
                                                               const std::string& challenge,
                                                               std::int64_t key_session) {
    TRY(const std::uint64_t session, current_key_session(key_session));
    if (account_id.empty()) {
        return trust_error("token_expired",
                           "authenticated account is unavailable for a device-grant request");
    }
    TRY_DO(require_controller_hardware());
    TRY(const LoadedCustody custody, load_connection_controller_custody(account_id, session));
    if (!custody) {
        return trust_error("no_controller_key",
                           "no controller custody is available for a device-grant request");
    }
    const auto pop = sign_device_pop(*custody, account_id, challenge);
    if (!pop) return account_failure(pop.error());
    return DevicePopSignature{account_id, pop->controller_pubkey, pop->message, pop->signature};
}

std::expected<ControllerEnrollmentResult, Error> trust_enroll_controller_key(
    const AccountSession& session, const std::optional<std::string>& device_label, std::int64_t key_session) {
    TRY(EnrollmentRequest request, enroll_controller_key(into_core(session), device_label, key_session));
    return ControllerEnrollmentResult{std::move(request.marker), request.was_made_before};
}

std::expected<ControllerEnrollmentSummary, Error> trust_request_host_access(
    const AccountSession& session, const std::optional<std::string>& device_label, std::int64_t key_session) {
    return request_host_access(into_core(session), device_label, key_session);
}

std::expected<std::string, Error> trust_approve_controller_request(
    const AccountSession& session, const std::string& request_id, const std::string& acl_scope,
    const std::vector<std::string>& acl_host_ids, const std::string& totp_code) {
    return approve_controller(into_core(session), request_id, acl_scope, acl_host_ids, totp_code);
}

std::expected<ControllerEnrollmentSummary, Error> trust_refresh_controller_enrollment_status(
    const AccountSession& session) {
    return refresh_enrollment(into_core(session));
}

std::expected<ControllerChangeArtifactExportDto, Error> trust_export_controller_change_artifact(
    const ControllerChangeArtifactRequestDto& request, std::int64_t key_session) {
    TRY(const std::uint64_t session, current_key_session(key_session));
    TRY_DO(require_controller_hardware());
    TRY(const ControllerChangeRequest change, request_of(request));
    TRY(const LoadedCustody custody, load_controller_custody_for_export(request.account_id, session));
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
