#include "client/trust/trust_snapshots.h"

#include "base/hex.h"
#include "client/trust/trust_errors.h"
#include "client/trust/trust_state.h"

namespace quillomar::client {
namespace {

using canonical::LocalTrustLatch;
using canonical::TrustSnapshotBody;
using canonical::TrustSnapshotVerificationError;
using crypto::CanonicalPublicKey;
using Error = TrustBridgeErrorInfo;
using FullKeys = std::vector<CanonicalPublicKey>;

/// Returns the latch with a normalized digest, or an error if the digest is invalid.
std::expected<LocalTrustLatch, Error> checked(LocalTrustLatch latch) {
    TRY(const auto digest, parse_trust_array<crypto::Hash>(latch.last_trust_snapshot_sha256));
    latch.last_trust_snapshot_sha256 = base::to_hex(digest);
    return latch;
}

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

/// The data for checking a snapshot: the current latch, and the keys that may have signed it.
struct Trusted {
    LocalTrustLatch latch;
    FullKeys signers;
};

std::expected<Trusted, Error> trusted_before(const TrustState& state, const TrustSnapshotBody& body,
                                             bool bootstrap) {
    const bool knows_controllers = !state.verified_controller_pubkeys.empty();
    if (bootstrap && (state.latch || knows_controllers)) {
        return trust_error("bootstrap_not_allowed",
                           "bootstrap=true is only valid before verified trust state exists");
    }
    Trusted trusted{.latch = {.account_id = body.account_id}, .signers = {}};
    if (state.latch) {
        TRY(trusted.latch, checked(*state.latch));
        if (body.acl_version < trusted.latch.acl_version) {
            return fail(Error{"rollback", "trust snapshot would lower acl_version", "acl_version"});
        }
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

    LocalTrustLatch candidate = trusted.latch;
    candidate.controller_state_epoch = body.epoch;
    candidate.snapshot_epoch = body.epoch;
    candidate.acl_version = body.acl_version;
    candidate.last_trust_snapshot_sha256 = base::to_hex(crypto::default_suite().transcript_hash(*document));
    candidate.updated_at_ms = now_ms;
    TRY_DO(raise(trusted.latch, std::move(candidate)));

    state.latch = std::move(trusted.latch);
    state.verified_controller_pubkeys.clear();
    for (const CanonicalPublicKey& key : std::get<FullKeys>(body.controller_keys)) {
        state.verified_controller_pubkeys.push_back(base::to_hex(key));
    }
    return {};
}

}  // namespace

Outcome<Error> accept_trust_snapshot(const TrustSnapshotBody& snapshot, bool bootstrap,
                                     std::uint64_t now_ms) {
    return change_trust_state([&](TrustState& state) { return accept(state, snapshot, bootstrap, now_ms); });
}

std::expected<TrustLatchBundle, Error> import_trust_latch(TrustLatchBundle latch) {
    TRY(latch, checked(std::move(latch)));
    const auto change = [&](TrustState& state) -> Outcome<Error> {
        if (state.latch) {
            TRY(LocalTrustLatch present, checked(*state.latch));
            TRY_DO(raise(present, latch));
        }
        state.latch = latch;
        return {};
    };
    TRY_DO(change_trust_state(change));
    return latch;
}

}  // namespace quillomar::client
