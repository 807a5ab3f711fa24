#pragma once

#include <span>

#include "canonical/public_key.h"
#include "canonical/trust_latch.h"

namespace quillomar::canonical {

/// Why a trust snapshot doesn't count.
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
DEBUG_ENUM(TrustSnapshotVerificationError, DigestOnlyControllerKeys, AccountMismatch, ScopeMismatch,
           StaleSnapshot, Expired, MissingTimestamp, UntrustedSigner, SchemaRejected, BadSignature)

/// The controllers of an account by their full keys, or by the digests of these alone.
using SnapshotControllerKeys =
    std::variant<std::vector<crypto::CanonicalPublicKey>, std::vector<crypto::Hash>>;

/// A trust snapshot of version 2: the controller keys that an account trusts, signed by one of its keys.
struct TrustSnapshotBody {
    static constexpr std::string_view kSchema = "ZQ-trust-snapshot-v2";  ///< also the domain of its signature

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

    /// The document that the signature covers.
    std::expected<Bytes, TrustSnapshotVerificationError> canonical_bytes() const;
};

struct VerifiedSnapshot {
    std::string account_id;
    std::uint64_t epoch;
    DEBUG_FIELDS(VerifiedSnapshot, account_id, epoch)
};

/// Accepts a snapshot that a trusted key signed, that is still valid and no older than the latch allows.
std::expected<VerifiedSnapshot, TrustSnapshotVerificationError> verify_trust_snapshot(
    const TrustSnapshotBody& snapshot, std::span<const crypto::CanonicalPublicKey> trusted_keys,
    const LocalTrustLatch& latch, std::uint64_t now_ms);

}  // namespace quillomar::canonical
