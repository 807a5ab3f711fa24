#pragma once

#include "base/file_lock.h"

namespace quillomar::pop {

namespace restart_epoch_error {
struct Missing {
    std::string path;
    std::string text() const { return "restart epoch file missing: " + path; }
};
struct Corrupt {
    std::string path;
    std::string text() const { return "restart epoch file corrupt: " + path; }
};
struct Overflow {
    std::string text() const { return "restart epoch overflow"; }
};
struct Locked {
    std::string lock_path;
    std::string text() const { return "restart epoch locked by another instance: " + lock_path; }
};
struct Io {
    base::IoError error;
    std::string text() const { return "restart epoch io: " + error.message(); }
};
}  // namespace restart_epoch_error

using RestartEpochError =
    std::variant<restart_epoch_error::Missing, restart_epoch_error::Corrupt, restart_epoch_error::Overflow,
                 restart_epoch_error::Locked, restart_epoch_error::Io>;

/// A number that increases with each start of the relay, so that messages from before a restart can be
/// recognized. The file must exist, because a relay that has lost it can't know which number is high enough.
struct RestartEpoch {
    std::uint64_t value;
    base::FileLock lock;  ///< prevents that a second relay of the region starts while this one is running
};
std::expected<RestartEpoch, RestartEpochError> advance_restart_epoch(const std::filesystem::path& path);

/// Returns QUILLOMAR_FED_RESTART_EPOCH_PATH, or the region's file in the relay's state folder.
std::filesystem::path restart_epoch_path(const std::string& region);

}  // namespace quillomar::pop
