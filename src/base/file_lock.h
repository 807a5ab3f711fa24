#pragma once

#include <filesystem>
#include <optional>
#include <variant>

#include "base/clock.h"
#include "base/files.h"

namespace quillomar::base {

/// Holds an exclusive lock on a file, whose content means nothing. Other processes and other locks of this
/// process wait for it; the system releases it when the process ends, however it ends.
class FileLock {
 public:
    struct OpenFailed {
        IoError error;
        DEBUG_PAYLOAD(OpenFailed, error)
    };
    struct Busy {
        DEBUG_NAME(Busy)
    };
    struct LockFailed {
        IoError error;
        DEBUG_PAYLOAD(LockFailed, error)
    };
    using Error = std::variant<OpenFailed, Busy, LockFailed>;

    /// Creates the file when it is missing, and leaves it there. Waits at most `wait`, or without end.
    static std::expected<FileLock, Error> acquire(const std::filesystem::path& path,
                                                  std::optional<Duration> wait, mode_t mode = 0600);

    /// The same for a file that is there only while the lock is held. A file that nobody locks was left
    /// behind; it counts for 10 seconds more, because it may be the lock of a program that only creates it.
    static std::expected<FileLock, Error> acquire_by_creating(const std::filesystem::path& path,
                                                              Duration wait, mode_t mode = 0600);

    FileLock(FileLock&&) noexcept = default;
    ~FileLock();

 private:
    explicit FileLock(FileDescriptor file, std::filesystem::path removed_after_use = {})
        : file_(std::move(file)), removed_after_use_(std::move(removed_after_use)) {}

    /// Nothing when another has the lock.
    static std::expected<std::optional<FileLock>, Error> create_or_take_over(
        const std::filesystem::path& path, mode_t mode);

    FileDescriptor file_;
    std::filesystem::path removed_after_use_;
};

}  // namespace quillomar::base
