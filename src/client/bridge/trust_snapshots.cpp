/*
 * Checks signed trust snapshots and imported latches against the stored trust state, and moves
 * that state forward. A snapshot is parsed from hexadecimal into a body, verified with the
 * controllers of the last accepted snapshot, and then raises the latch and replaces those
 * controllers. An imported latch takes the shorter way: it only has to raise the present latch.
 * Both work on the state inside change_trust_state() and write to it only after the last step that
 * can refuse, so a refusal leaves the latch and the controllers as they were.
 */
#include "client/bridge/trust_snapshots.h"

#include "base/hex.h"
#include "canonical/trust_snapshot.h"
#include "client/bridge/call_errors.h"
#include "client/bridge/trust_state.h"

namespace quillomar::client::bridge {
namespace {

using canonical::LocalTrustLatch;
using canonical::TrustSnapshotBody;
using canonical::TrustSnapshotVerificationError;
using crypto::CanonicalPublicKey;
using Error = TrustBridgeErrorInfo;
using FullKeys = std::vector<CanonicalPublicKey>;

// Only the digest can fail, since it is the one field that needs parsing. The counters are taken
// as they are; raise() compares them.
std::expected<LocalTrustLatch, Error> latch_of(const TrustLatchBundle& bundle) {
    TRY(const auto digest, parse_trust_array<crypto::Hash>(bundle.last_trust_snapshot_sha256));
    return LocalTrustLatch{.account_id = bundle.account_id,
                           .owner_generation = bundle.owner_generation,
                           .account_key_generation = bundle.account_key_generation,
                           .controller_state_epoch = bundle.controller_state_epoch,
                           .snapshot_epoch = bundle.snapshot_epoch,
                           .acl_version = bundle.acl_version,
                           .freshness_crl_seq = bundle.freshness_crl_seq,
                           .decision_highwater_seq = bundle.decision_highwater_seq,
                           .revoke_list_generation = bundle.revoke_list_generation,
                           .last_trust_snapshot_sha256 = digest,
                           .updated_at_ms = bundle.updated_at_ms};
}

// Reverses latch_of(). A field that is missing in either of the two would be lost each time the
// latch is stored, and could then fall unnoticed.
TrustLatchBundle bundle_of(const LocalTrustLatch& latch) {
    return {.account_id = latch.account_id,
            .owner_generation = latch.owner_generation,
            .account_key_generation = latch.account_key_generation,
            .controller_state_epoch = latch.controller_state_epoch,
            .snapshot_epoch = latch.snapshot_epoch,
            .acl_version = latch.acl_version,
            .freshness_crl_seq = latch.freshness_crl_seq,
            .decision_highwater_seq = latch.decision_highwater_seq,
            .revoke_list_generation = latch.revoke_list_generation,
            .last_trust_snapshot_sha256 = base::to_hex(latch.last_trust_snapshot_sha256),
            .updated_at_ms = latch.updated_at_ms};
}

// Changes `latch` in place if no field of the candidate is lower. With a snapshot_epoch of 7, a
// candidate with 6 gives the code "rollback" and names snapshot_epoch as the field, so that
// callers needn't parse the message. Every other error is reported as a different account.
Outcome<Error> raise(LocalTrustLatch& latch, LocalTrustLatch candidate) {
    const auto raised = latch.try_raise(std::move(candidate));
    if (raised) return {};
    if (const auto* rollback = std::get_if<canonical::trust_latch_error::Rollback>(&raised.error())) {
        const std::string field(rollback->field);
        return fail(Error{"rollback", "trust latch rollback: " + field, field});
    }
    return trust_error("account_mismatch", "trust latch account mismatch");
}

std::unexpected<Error> refused(TrustSnapshotVerificationError error) {
    // The lookup below relies on a match, so each error that verification can return needs an
    // entry here.
    static constexpr std::pair<TrustSnapshotVerificationError, std::string_view> kCodes[] = {
        {TrustSnapshotVerificationError::DigestOnlyControllerKeys, "digest_only_controller_keys"},
        {TrustSnapshotVerificationError::AccountMismatch, "account_mismatch"},
        {TrustSnapshotVerificationError::ScopeMismatch, "scope_mismatch"},
        {TrustSnapshotVerificationError::StaleSnapshot, "stale_snapshot"},
        {TrustSnapshotVerificationError::Expired, "expired"},
        {TrustSnapshotVerificationError::MissingTimestamp, "missing_timestamp"},
        {TrustSnapshotVerificationError::UntrustedSigner, "untrusted_signer"},
        {TrustSnapshotVerificationError::SchemaRejected, "schema_rejected"},
        {TrustSnapshotVerificationError::BadSignature, "bad_signature"},
    };
    const auto* found = std::ranges::find(kCodes, error, [](const auto& entry) { return entry.first; });
    return trust_error(std::string(found->second),
                       "trust snapshot verification failed: " + base::debug(error));
}

// Leaves out now_ms and bootstrap, which are not part of what was signed. Missing times stay empty
// instead of becoming 0, so that verification can report them as missing.
std::expected<TrustSnapshotBody, Error> body_of(const TrustSnapshotBundle& bundle) {
    TrustSnapshotBody body{.epoch = bundle.epoch,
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
        // Digests can't verify a signature, but they are still parsed so that the snapshot is
        // refused with a code of its own and not as malformed.
        TRY(body.controller_keys, parse_trust_arrays<crypto::Hash>(bundle.controller_pubkey_digests));
    } else {
        return trust_error("invalid_bundle",
                           "snapshot must include full controller public keys or explicit digests-only data");
    }
    TRY(body.signing_key, parse_trust_array<CanonicalPublicKey>(bundle.signer_pubkey));
    TRY(body.signature, parse_trust_array<crypto::Signature>(bundle.signature));
    return body;
}

/// What a snapshot is checked against: the latch as it stands, and who may have signed it.
struct Trusted {
    LocalTrustLatch latch;
    FullKeys signers;
};

// Decides who may have signed the snapshot. Known controllers come from the stored state; the
// snapshot's own keys count only if nothing is stored and the caller asks for bootstrap.
std::expected<Trusted, Error> trusted_before(const TrustState& state, const TrustSnapshotBody& body,
                                             bool bootstrap) {
    const bool knows_controllers = !state.verified_controller_pubkeys.empty();
    // A bootstrap snapshot vouches for itself, so it could replace the known controllers if it
    // were allowed later. An imported latch alone is enough to rule it out.
    if (bootstrap && (state.latch || knows_controllers)) {
        return trust_error("bootstrap_not_allowed",
                           "bootstrap=true is only valid before verified trust state exists");
    }
    Trusted trusted{.latch = {.account_id = body.account_id}, .signers = {}};
    if (state.latch) {
        TRY(trusted.latch, latch_of(*state.latch));
        // Comes before the signature check, so a snapshot with acl_version 4 against a latch with
        // 5 is a rollback even if its signature is wrong too.
        if (body.acl_version < trusted.latch.acl_version) {
            return fail(Error{"rollback", "trust snapshot would lower acl_version", "acl_version"});
        }
        // Happens after importing a latch into an empty state, because an import brings no
        // controllers. Nobody could then vouch for the snapshot.
        if (!knows_controllers) {
            return trust_error("missing_verified_controller_set",
                               "no persisted verified controller set is available");
        }
    }
    if (knows_controllers) {
        TRY(trusted.signers, parse_trust_arrays<CanonicalPublicKey>(state.verified_controller_pubkeys));
        return trusted;
    }
    if (!bootstrap) {
        return trust_error("bootstrap_required", "first trust snapshot must explicitly set bootstrap=true");
    }
    const auto* own = std::get_if<FullKeys>(&body.controller_keys);
    if (!own) {
        return trust_error("bootstrap_ambiguous",
                           "bootstrap snapshot must carry full controller public keys");
    }
    // The signer must therefore be one of the controllers that the snapshot itself lists.
    trusted.signers = *own;
    return trusted;
}

Outcome<Error> accept(TrustState& state, const TrustSnapshotBody& body, bool bootstrap,
                      std::uint64_t now_ms) {
    TRY(Trusted trusted, trusted_before(state, body, bootstrap));
    const auto verified = canonical::verify_trust_snapshot(body, trusted.signers, trusted.latch, now_ms);
    if (!verified) return refused(verified.error());
    const auto document = body.canonical_bytes();
    if (!document) return refused(document.error());

    // Starts from the present latch, so that the counters that a snapshot doesn't carry, such as
    // owner_generation, keep their values.
    LocalTrustLatch candidate = trusted.latch;
    candidate.controller_state_epoch = body.epoch;
    candidate.snapshot_epoch = body.epoch;
    candidate.acl_version = body.acl_version;
    candidate.last_trust_snapshot_sha256 = crypto::default_suite().transcript_hash(*document);
    // The time takes part in the rollback check. After a snapshot accepted at 1500, one checked at
    // 1499 is refused even if its epoch is higher.
    candidate.updated_at_ms = now_ms;
    TRY_DO(raise(trusted.latch, std::move(candidate)));

    state.latch = bundle_of(trusted.latch);
    // The list is replaced, not extended: a controller that the new snapshot leaves out can't sign
    // the next one. std::get would throw for digests, but verification has already refused those.
    state.verified_controller_pubkeys.clear();
    for (const CanonicalPublicKey& key : std::get<FullKeys>(body.controller_keys)) {
        state.verified_controller_pubkeys.push_back(base::to_hex(key));
    }
    return {};
}

Outcome<Error> verify(const TrustSnapshotBundle& bundle) {
    TRY(const TrustSnapshotBody body, body_of(bundle));
    return change_trust_state(
        [&](TrustState& state) { return accept(state, body, bundle.bootstrap, bundle.now_ms); });
}

}  // namespace

// Reports a refusal in the result itself: the summary is set either way, with the message in
// `errors` and the code in `error`. The account and epoch are filled in only on success, because
// before that they are mere claims.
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

std::expected<TrustLatchImportResult, Error> trust_import_latch(const TrustLatchBundle& latch) {
    TRY(LocalTrustLatch imported, latch_of(latch));
    const auto change = [&](TrustState& state) -> Outcome<Error> {
        if (state.latch) {
            TRY(LocalTrustLatch present, latch_of(*state.latch));
            // Passes a copy, because `imported` is still needed: it takes over the raised latch
            // afterwards, so that the caller gets what was stored. Without a present latch there
            // is nothing to compare, and the import is stored as it is.
            TRY_DO(raise(present, imported));
            imported = std::move(present);
        }
        state.latch = bundle_of(imported);
        return {};
    };
    TRY_DO(change_trust_state(change));
    return TrustLatchImportResult{.accepted = true, .latch = bundle_of(imported)};
}

}  // namespace quillomar::client::bridge
