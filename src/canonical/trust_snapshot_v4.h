#pragma once

#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "canonical/cbor_error.h"
#include "crypto/suite.h"

namespace quillomar::canonical {

/// A controller that an account trusts, with the hosts that it may reach.
struct TrustedControllerEntry {
    crypto::Ed25519PublicKey key{};
    std::optional<std::vector<std::string>> allowed_host_ids;  ///< in ascending order; absent: every host

    bool may_reach(std::string_view host_id) const;
    DEBUG_FIELDS(TrustedControllerEntry, key, allowed_host_ids)
};

/// The same for a further device, which is trusted for a time.
struct SnapshotDeviceGrant {
    TrustedControllerEntry controller;
    std::uint64_t not_after_ms = 0;
    DEBUG_FIELDS(SnapshotDeviceGrant, controller, not_after_ms)
};

/// A trust snapshot of version 4, as hosts and relays read it.
struct TrustSnapshotV4 {
    static constexpr std::string_view kSchema = "ZQ-trust-snapshot-v4";  ///< also the domain of its signature

    std::uint64_t epoch = 0;
    std::string account_id;
    std::string account_key_id;
    Bytes canonical_scope_bytes;
    std::uint64_t issued_at_ms = 0;
    std::uint64_t expires_at_ms = 0;
    std::vector<TrustedControllerEntry> governance_controllers;
    std::vector<SnapshotDeviceGrant> device_grants;
};

/// Reads a snapshot whose form is sound. The caller checks who signed it, for which account and until when.
std::expected<TrustSnapshotV4, ZqCborError> parse_trust_snapshot_v4(ByteView body);

/// Until when a snapshot counts, whatever else is in it; nothing when it can't be read.
std::optional<std::uint64_t> snapshot_expires_at_ms(ByteView body);

}  // namespace quillomar::canonical
