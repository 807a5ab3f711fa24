/*
 * Decides whether an account's signed documents admit a host, by comparing them with the status
 * from the trust reader. The snapshot is checked first, then whether its signer is the account's
 * active key, then the host's binding. Each step relies on the ones before: the binding is
 * compared with the snapshot's account and key id, which by then are known to match the status.
 * The first failure ends the check and becomes the reported reason. Only after all checks are the
 * controllers copied into the result.
 */
#include "pop/admission/trust_gate.h"

#include <algorithm>
#include <limits>

#include "base/hex.h"
#include "canonical/host_enrollment_binding.h"
#include "canonical/public_key.h"
#include "canonical/signed_message.h"
#include "canonical/trust_snapshot_v4.h"

namespace quillomar::pop {
namespace {

using canonical::HostEnrollmentBinding;
using canonical::TrustSnapshotV4;
using SnapshotRejection = canonical::TrustSnapshotVerificationError;

// Counts from the time of issue and applies even if the binding names a later end.
constexpr std::uint64_t kMaxBindingLifeMs = 600'000;

Outcome<SnapshotRejection> check_snapshot(const TrustSnapshotV4& snapshot,
                                          const protocol::AdmissionMaterial& material, ByteView scope,
                                          const RawTrustStatus& status, std::uint64_t now_ms) {
    if (snapshot.account_id != status.account_id) return fail(SnapshotRejection::AccountMismatch);
    if (!std::ranges::equal(snapshot.canonical_scope_bytes, scope))
        return fail(SnapshotRejection::ScopeMismatch);
    // The higher of the two epochs is the minimum. With a state epoch of 6 and a floor of 5, a
    // snapshot of epoch 5 is stale.
    if (snapshot.epoch < std::max(status.controller_state_epoch, status.min_floors.snapshot_epoch))
        return fail(SnapshotRejection::StaleSnapshot);
    // The last millisecond still counts: a snapshot that expires exactly now passes.
    if (snapshot.expires_at_ms < now_ms) return fail(SnapshotRejection::Expired);
    const auto signer = canonical::raw_key_of(material.snapshot_signer);
    if (!signer) return fail(SnapshotRejection::SchemaRejected);
    // The key comes with the documents, so this proves only that its holder signed these bytes.
    // check_currency ties the key to the account.
    if (!canonical::is_signed_by(*signer, TrustSnapshotV4::kSchema, material.snapshot,
                                 material.snapshot_signature)) {
        return fail(SnapshotRejection::BadSignature);
    }
    return {};
}

Outcome<ActiveKeyRejection> check_currency(const TrustSnapshotV4& snapshot,
                                           const crypto::CanonicalPublicKey& signer,
                                           const RawActiveKey& active_key) {
    if (snapshot.account_key_id != active_key.key_id) return fail(ActiveKeyRejection::KeyIdMismatch);
    const auto digest = base::from_hex(active_key.pubkey_digest);
    if (!digest) return fail(ActiveKeyRejection::MalformedActiveKeyDigest);
    // A digest of the wrong length is simply unequal. "ab" decodes to one byte and is reported
    // here, whereas "x" isn't hex and counts as malformed.
    if (!std::ranges::equal(*digest, crypto::default_suite().transcript_hash(signer)))
        return fail(ActiveKeyRejection::StaleOrForeignSigner);
    return {};
}

/// Returns an empty string if the binding proves that the host belongs to the account.
std::string_view check_binding(const protocol::AdmissionMaterial& material, const TrustSnapshotV4& snapshot,
                               std::string_view host_id, const crypto::Ed25519PublicKey& host_key,
                               std::uint64_t now_ms) {
    if (!canonical::validate_canonical_pubkey(material.snapshot_signer))
        return "deny_binding_signer_pubkey_invalid";
    // Dereferenced without a check, because check_snapshot has already refused documents whose
    // signer key can't be decoded. Keep that order.
    const auto signer = canonical::raw_key_of(material.snapshot_signer);
    if (!canonical::is_signed_by(*signer, HostEnrollmentBinding::kSchema, material.host_binding,
                                 material.host_binding_signature)) {
        return "deny_binding_bad_signature";
    }
    const auto binding = canonical::parse_host_enrollment_binding_v1(material.host_binding);
    if (!binding) return "deny_binding_malformed";
    if (binding->account_id != snapshot.account_id) return "deny_binding_account_mismatch";
    if (binding->account_key_id != snapshot.account_key_id) return "deny_binding_account_key_mismatch";
    if (binding->host_id != host_id) return "deny_binding_host_mismatch";
    if (binding->host_pubkey_sha256 != crypto::default_suite().transcript_hash(host_key))
        return "deny_binding_host_pubkey_mismatch";
    if (now_ms < binding->not_before_ms) return "deny_binding_not_yet_valid";
    // Must come before the age is computed. The times are unsigned, so an issue time in the future
    // would wrap around to a huge age and be reported as expired.
    if (now_ms < binding->issued_at_ms) return "deny_binding_future_issued";
    // Both ends are exclusive, unlike the snapshot's expiry. An age of 599'999 ms passes and
    // 600'000 ms doesn't; a binding that ends exactly now has expired.
    const bool expired =
        now_ms - binding->issued_at_ms >= kMaxBindingLifeMs || now_ms >= binding->not_after_ms;
    return expired ? "deny_binding_expired" : "";
}

AdmittedSnapshot::Controller admitted(const canonical::TrustedControllerEntry& controller) {
    // A missing host list and an empty one both give an empty vector. The last field tells them
    // apart, as it is true only if the list is missing.
    return {controller.key, controller.allowed_host_ids.value_or(std::vector<std::string>()),
            !controller.allowed_host_ids};
}

AdmittedSnapshot admitted(const TrustSnapshotV4& snapshot, std::uint64_t now_ms) {
    AdmittedSnapshot result{snapshot.account_id, {}, {}, snapshot.issued_at_ms, snapshot.expires_at_ms};
    for (const auto& controller : snapshot.governance_controllers) {
        result.governance_controllers.push_back(admitted(controller));
    }
    for (const auto& grant : snapshot.device_grants) {
        // Expired grants are left out without refusing the host. A grant that ends exactly now is
        // kept, and its end goes into the result for later checks.
        if (grant.not_after_ms < now_ms) continue;
        result.device_grants.push_back({admitted(grant.controller), grant.not_after_ms});
    }
    return result;
}

}  // namespace

std::expected<AdmittedSnapshot, TrustGateError> check_registration_v4(
    const protocol::AdmissionMaterial& material, std::string_view host_id,
    const crypto::Ed25519PublicKey& host_key, const RawTrustStatus& status, std::uint64_t now_ms) {
    using namespace trust_gate_error;
    // Decoded first, so a malformed status is reported as such whatever the documents contain.
    const auto scope = base::from_hex(status.scope.canonical_scope_bytes);
    if (!scope) return fail(TrustGateError(MalformedScope{}));
    const auto snapshot = canonical::parse_trust_snapshot_v4(material.snapshot);
    if (!snapshot) return fail(TrustGateError(Snapshot{SnapshotRejection::SchemaRejected}));
    if (const auto sound = check_snapshot(*snapshot, material, *scope, status, now_ms); !sound)
        return fail(TrustGateError(Snapshot{sound.error()}));
    if (const auto current = check_currency(*snapshot, material.snapshot_signer, status.active_account_key);
        !current) {
        return fail(TrustGateError(Currency{current.error()}));
    }
    // HostBindingDeny stores only a view of the reason, so check_binding must return string
    // literals.
    if (const auto deny = check_binding(material, *snapshot, host_id, host_key, now_ms); !deny.empty())
        return fail(TrustGateError(Binding{{deny}}));
    return admitted(*snapshot, now_ms);
}

}  // namespace quillomar::pop
