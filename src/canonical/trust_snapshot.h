#pragma once

#include <span>

#include "canonical/public_key.h"
#include "canonical/trust_latch.h"

namespace quillomar::canonical {

/// The reasons why a trust snapshot is rejected.
enum class TrustSnapshotVerificationError {
    DigestOnlyControllerKeys,
    AccountMismatch,
    ScopeMismatch,
    StaleSnapshot,
    Expired,
    MissingTimestamp,
    UntrustedSigner,
    SchemaRejected,
    BadSignature,
};

/// The controllers of an account: their full keys, or only the digests of the keys.
using SnapshotControllerKeys =
    std::variant<std::vector<crypto::CanonicalPublicKey>, std::vector<crypto::Hash>>;

/// A trust snapshot of version 2: the controller keys that an account trusts, signed by one of the account's
/// keys.
struct TrustSnapshotBody {
    static constexpr std::string_view kSchema = "ZQ-trust-snapshot-v2";  ///< also the domain of the signature

    std::uint64_t epoch = 0;
    std::uint64_t version = 0;
    std::string account_id;
    std::uint64_t acl_version = 0;
    std::optional<std::uint64_t> issued_at_ms;
    std::optional<std::uint64_t> expires_at_ms;
    std::string account_key_id;
    SnapshotControllerKeys controller_keys;
    crypto::Signature signature{};
    crypto::CanonicalPublicKey signing_key{};

    /// Returns the document that the signature covers.
    std::expected<Bytes, TrustSnapshotVerificationError> canonical_bytes() const;
};

struct VerifiedSnapshot {
    std::string account_id;
    std::uint64_t epoch;
    DEBUG_FIELDS(VerifiedSnapshot, account_id, epoch)
};

/// Accepts a snapshot if a trusted key has signed it, it hasn't expired, and it isn't older than the latch
/// allows.
std::expected<VerifiedSnapshot, TrustSnapshotVerificationError> verify_trust_snapshot(
    const TrustSnapshotBody& snapshot, std::span<const crypto::CanonicalPublicKey> trusted_keys,
    const LocalTrustLatch& latch, std::uint64_t now_ms);

}  // namespace quillomar::canonical
