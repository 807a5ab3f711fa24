#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

#include "host/trust/trust_snapshots.h"

namespace quillomar::host {

/// What became of a trust snapshot that the account service has sent.
namespace sync_outcome {
struct Applied {
    std::uint64_t epoch;
    DEBUG_PAYLOAD(Applied, epoch)
};
struct NotNewer {
    std::uint64_t stored_epoch;  ///< 0 when none is stored that counts
    DEBUG_PAYLOAD(NotNewer, stored_epoch)
};
struct Rejected {
    std::string reason;
    DEBUG_PAYLOAD(Rejected, reason)
};
}  // namespace sync_outcome
using SyncOutcome = std::variant<sync_outcome::Applied, sync_outcome::NotNewer, sync_outcome::Rejected>;

/// For whom snapshots must be. Those of version 4 name the account by its number.
struct SnapshotAccount {
    std::vector<crypto::Ed25519PublicKey> keys;
    std::string id;
    std::string number;
};

/// Stores a snapshot that counts, unless the host has a newer one, and raises the floors to it.
SyncOutcome sync_trust_snapshot(const std::string& envelope, const SnapshotAccount& account,
                                std::uint64_t now_ms);

}  // namespace quillomar::host
