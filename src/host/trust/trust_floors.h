#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "base/io_error.h"
#include "base/result.h"

/// The highest epoch and access list version that this host has accepted. Snapshots below these floors are
/// refused even if their signature is valid, because they are replays of old ones. Floors only rise.
/// Thread-safe.
namespace quillomar::host {

struct TrustFloor {
    /// If a floor is damaged, every snapshot is refused until the floor is repaired.
    enum class State { Absent, Present, Damaged };
    State state = State::Absent;
    std::uint64_t value = 0;  ///< zero unless `state` is Present

    bool damaged() const { return state == State::Damaged; }
};

/// Logs what to do if the floor is damaged.
TrustFloor load_epoch_floor();
TrustFloor load_acl_version_floor();

/// Raises the floor, unless it is damaged. Errors are only logged: the snapshot is valid anyway.
void raise_epoch_floor(std::uint64_t epoch);
Outcome<std::string> raise_acl_version_floor(std::uint64_t acl_version);

/// Replaces the epoch floor if it is damaged. Call this only for a snapshot that the account service has just
/// signed, because it can't be a replay of an old one. Otherwise, a damaged file would lock out the owner
/// until they remove it on this computer.
void repair_epoch_floor(std::uint64_t epoch);

/// Returns the file in which the newest trust snapshot of this version (2, 3 or 4) is stored, as the account
/// service sent it.
std::optional<std::filesystem::path> trust_snapshot_path(int version);

}  // namespace quillomar::host
