#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/json_record.h"
#include "canonical/trust_snapshot_v4.h"

/// The lists of controllers that the account service signs for this host. What is read here counts only
/// together with the floors of trust_floors.h.
namespace quillomar::host {

/// `trusted_controllers`, the first version of the trust snapshot.
struct TrustedControllerSnapshot {
    std::string account_id;
    std::vector<std::string> controller_pubkeys;
    std::uint64_t issued_at_ms;
    std::uint64_t expires_at_ms;
    std::string signature;
    JSON_RECORD(TrustedControllerSnapshot, account_id, controller_pubkeys, issued_at_ms, expires_at_ms,
                signature)
};

/// `trusted_controllers_v2`, `_v3` and `_v4`, and the snapshots that the account service sends.
struct TrustSnapshotV2Envelope {
    std::string schema;
    std::string canonical_body_b64;
    std::string signature_b64;
    std::optional<std::string> account_key_id;
    JSON_RECORD(TrustSnapshotV2Envelope, schema, canonical_body_b64, signature_b64, account_key_id)
};

struct VerifiedTrustSnapshot {
    std::vector<canonical::TrustedControllerEntry> controllers;
    std::uint64_t epoch = 0;
    std::uint64_t acl_version = 0;  ///< not in version 4
    std::uint64_t issued_at_ms = 0;
    std::uint64_t expires_at_ms = 0;
};

/// What a snapshot must fit to count.
struct SnapshotExpectation {
    std::span<const crypto::Ed25519PublicKey> keys;  ///< one of which must have signed it
    std::string_view account_id;
    std::uint64_t now_ms;
};

/// These take the document as the account service sent it. Nothing: it doesn't count.
std::optional<VerifiedTrustSnapshot> verify_trust_snapshot_v2(std::string_view envelope,
                                                              const SnapshotExpectation& expected);
std::optional<VerifiedTrustSnapshot> verify_trust_snapshot_v3(std::string_view envelope,
                                                              const SnapshotExpectation& expected);
/// The error says why it doesn't count.
std::expected<VerifiedTrustSnapshot, std::string_view> verify_trust_snapshot_v4(
    std::string_view envelope, const SnapshotExpectation& expected);

/// What the account signs of a version 1 snapshot.
std::string signed_text(const TrustedControllerSnapshot& snapshot);

/// The keys of a version 1 file; none when it doesn't count. The account is nothing when none is configured.
std::expected<std::vector<crypto::Ed25519PublicKey>, std::string> verify_trusted_controllers_v1(
    const TrustedControllerSnapshot& snapshot, std::span<const crypto::Ed25519PublicKey> keys,
    const std::optional<std::string>& account_id, std::uint64_t now_ms);

}  // namespace quillomar::host
