#pragma once

#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "canonical/cbor_error.h"
#include "crypto/suite.h"

namespace quillomar::canonical {

/// A controller that an account trusts, and the hosts that it may control.
struct TrustedControllerEntry {
    crypto::Ed25519PublicKey key{};
    /// In ascending order; std::nullopt: all hosts.
    std::optional<std::vector<std::string>> allowed_host_ids;

    bool may_control(std::string_view host_id) const;
    DEBUG_FIELDS(TrustedControllerEntry, key, allowed_host_ids)
};

/// Like TrustedControllerEntry, but for an additional device, which is trusted for a limited time.
struct SnapshotDeviceGrant {
    TrustedControllerEntry controller;
    std::uint64_t not_after_ms = 0;
    DEBUG_FIELDS(SnapshotDeviceGrant, controller, not_after_ms)
};

/// A trust snapshot of version 4, as hosts and relays use it.
struct TrustSnapshotV4 {
    static constexpr std::string_view kSchema = "ZQ-trust-snapshot-v4";  ///< also the domain of the signature

    std::uint64_t epoch = 0;
    std::string account_id;
    std::string account_key_id;
    Bytes canonical_scope_bytes;
    std::uint64_t issued_at_ms = 0;
    std::uint64_t expires_at_ms = 0;
    std::vector<TrustedControllerEntry> governance_controllers;
    std::vector<SnapshotDeviceGrant> device_grants;
};

/// Parses a snapshot and checks its schema. The caller checks the signature, the account and the validity
/// period.
std::expected<TrustSnapshotV4, ZqCborError> parse_trust_snapshot_v4(ByteView body);

/// Returns the time at which a snapshot expires, regardless of its other contents, or std::nullopt if it
/// can't be read.
std::optional<std::uint64_t> snapshot_expires_at_ms(ByteView body);

}  // namespace quillomar::canonical
