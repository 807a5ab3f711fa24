#pragma once

#include "canonical/trust_snapshot.h"
#include "client/trust/kept_records.h"

/// Whom an account trusts, as its controllers sign it. Each snapshot is vouched for by the one before, and
/// the latch keeps the newest of them from being undone.
namespace quillomar::client {

/// Only the first snapshot that this computer sees may, and must, be `bootstrap`: it vouches for itself.
Outcome<TrustBridgeErrorInfo> accept_trust_snapshot(const canonical::TrustSnapshotBody& snapshot,
                                                    bool bootstrap, std::uint64_t now_ms);

/// Raises the latch to this one, and gives it as it is kept.
std::expected<TrustLatchBundle, TrustBridgeErrorInfo> import_trust_latch(TrustLatchBundle latch);

}  // namespace quillomar::client
