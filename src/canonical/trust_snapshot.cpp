/*
 * Decides whether a version 2 snapshot may be accepted. The verifier first runs the checks that
 * need only the fields, then rebuilds the signed document from these fields and verifies the
 * signature over the result. A covered field that was changed after signing therefore shows up as
 * a bad signature.
 */
#include "canonical/trust_snapshot.h"

#include <algorithm>

#include "canonical/cbor_encoder.h"
#include "canonical/signed_message.h"

namespace quillomar::canonical {

using enum TrustSnapshotVerificationError;

std::expected<Bytes, TrustSnapshotVerificationError> TrustSnapshotBody::canonical_bytes() const {
    const auto* keys = std::get_if<std::vector<crypto::CanonicalPublicKey>>(&controller_keys);
    if (!keys) return fail(DigestOnlyControllerKeys);
    // The verifier checks this too, but this method can also be called directly, and the
    // dereferences below need both timestamps.
    if (!issued_at_ms || !expires_at_ms) return fail(MissingTimestamp);
    auto encoded = encode_canonical(ZqCborValue::Map{
        {"epoch", epoch},
        {"version", version},
        {"account_id", account_id},
        {"acl_version", acl_version},
        {"issued_at_ms", *issued_at_ms},
        {"expires_at_ms", *expires_at_ms},
        {"account_key_id", account_key_id},
        {"controller_pubkeys", ZqCborValue::Array(keys->begin(), keys->end())},
    });
    if (!encoded) return fail(SchemaRejected);
    return *std::move(encoded);
}

std::expected<VerifiedSnapshot, TrustSnapshotVerificationError> verify_trust_snapshot(
    const TrustSnapshotBody& snapshot, std::span<const crypto::CanonicalPublicKey> trusted_keys,
    const LocalTrustLatch& latch, std::uint64_t now_ms) {
    if (!std::holds_alternative<std::vector<crypto::CanonicalPublicKey>>(snapshot.controller_keys)) {
        return fail(DigestOnlyControllerKeys);
    }
    if (snapshot.account_id != latch.account_id) return fail(AccountMismatch);
    if (!snapshot.issued_at_ms || !snapshot.expires_at_ms) return fail(MissingTimestamp);
    // The higher of the two epochs is the limit, and reaching it is enough: with 5 and 7 in the
    // latch, a snapshot of epoch 7 passes and one of epoch 6 is stale.
    if (snapshot.epoch < std::max(latch.controller_state_epoch, latch.snapshot_epoch)) {
        return fail(StaleSnapshot);
    }
    // A snapshot is still accepted in the very millisecond of its expiry.
    if (*snapshot.expires_at_ms < now_ms) return fail(Expired);
    // The signing key comes with the snapshot itself, so a matching signature means nothing unless
    // the caller already trusts that key.
    if (std::find(trusted_keys.begin(), trusted_keys.end(), snapshot.signing_key) == trusted_keys.end()) {
        return fail(UntrustedSigner);
    }
    TRY(Bytes body, snapshot.canonical_bytes());
    auto key = raw_key_of(snapshot.signing_key);
    if (!key) return fail(SchemaRejected);
    if (!is_signed_by(*key, TrustSnapshotBody::kSchema, body, snapshot.signature)) return fail(BadSignature);
    // The latch is only read here. Recording the accepted epoch is left to the caller.
    return VerifiedSnapshot{snapshot.account_id, snapshot.epoch};
}

}  // namespace quillomar::canonical
