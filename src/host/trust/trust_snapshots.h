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

/// Parses and verifies the lists of trusted controllers that the account service signs for this host. Callers
/// must also check the floors in trust_floors.h, which protect against replays.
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

/// The format of `trusted_controllers_v2`, `_v3` and `_v4`, and of the snapshots that the account service
/// sends.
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
    std::uint64_t acl_version = 0;  ///< zero in version 4, which doesn't have it
    std::uint64_t issued_at_ms = 0;
    std::uint64_t expires_at_ms = 0;
};

/// The requirements for a valid snapshot.
struct SnapshotExpectation {
    std::span<const crypto::Ed25519PublicKey> keys;  ///< one of these must have signed the snapshot
    std::string_view account_id;
    std::uint64_t now_ms;
};

/// Verify a snapshot as the account service sent it. Return std::nullopt if it is invalid.
std::optional<VerifiedTrustSnapshot> verify_trust_snapshot_v2(std::string_view envelope,
                                                              const SnapshotExpectation& expected);
std::optional<VerifiedTrustSnapshot> verify_trust_snapshot_v3(std::string_view envelope,
                                                              const SnapshotExpectation& expected);
/// Like the functions above, but returns the reason if the snapshot is invalid.
std::expected<VerifiedTrustSnapshot, std::string_view> verify_trust_snapshot_v4(
    std::string_view envelope, const SnapshotExpectation& expected);

/// Returns the text that the account signs for a version 1 snapshot.
std::string signed_text(const TrustedControllerSnapshot& snapshot);

/// Returns the keys of a version 1 file, or an empty list if it is invalid. `account_id` is std::nullopt if
/// no account is configured.
std::expected<std::vector<crypto::Ed25519PublicKey>, std::string> verify_trusted_controllers_v1(
    const TrustedControllerSnapshot& snapshot, std::span<const crypto::Ed25519PublicKey> keys,
    const std::optional<std::string>& account_id, std::uint64_t now_ms);

}  // namespace quillomar::host
