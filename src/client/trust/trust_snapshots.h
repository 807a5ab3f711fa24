#pragma once

#include "canonical/trust_snapshot.h"
#include "client/trust/trust_records.h"

/// Trust snapshots are signed lists of the controllers that an account trusts. Each must be signed by a
/// controller from the previous snapshot. The latch stores the newest versions, so that older snapshots are
/// rejected.
namespace quillomar::client {

/// `bootstrap` must be true for the first snapshot on this computer, and only for that one. It is signed by
/// one of the controllers that it contains.
Outcome<TrustBridgeErrorInfo> accept_trust_snapshot(const canonical::TrustSnapshotBody& snapshot,
                                                    bool bootstrap, std::uint64_t now_ms);

/// Raises the latch to this one, and returns it as it was stored.
std::expected<TrustLatchBundle, TrustBridgeErrorInfo> import_trust_latch(TrustLatchBundle latch);

}  // namespace quillomar::client
