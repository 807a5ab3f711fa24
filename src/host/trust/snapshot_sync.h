#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

#include "host/trust/trust_snapshots.h"

namespace quillomar::host {

/// The result of processing a trust snapshot from the account service.
namespace sync_outcome {
struct Applied {
    std::uint64_t epoch;
    DEBUG_PAYLOAD(Applied, epoch)
};
struct NotNewer {
    std::uint64_t stored_epoch;  ///< 0 if no valid snapshot is stored
    DEBUG_PAYLOAD(NotNewer, stored_epoch)
};
struct Rejected {
    std::string reason;
    DEBUG_PAYLOAD(Rejected, reason)
};
}  // namespace sync_outcome
using SyncOutcome = std::variant<sync_outcome::Applied, sync_outcome::NotNewer, sync_outcome::Rejected>;

/// The account that snapshots must be signed for. Version 4 identifies it by `number`, older versions by
/// `id`.
struct SnapshotAccount {
    std::vector<crypto::Ed25519PublicKey> keys;
    std::string id;
    std::string number;
};

/// Verifies the snapshot. Stores it and raises the floors, unless the host already has a newer one.
SyncOutcome sync_trust_snapshot(const std::string& envelope, const SnapshotAccount& account,
                                std::uint64_t now_ms);

}  // namespace quillomar::host
