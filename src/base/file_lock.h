#pragma once

#include <filesystem>
#include <functional>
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

    /// Some network file systems have no locks. Who only keeps others from changing the same file meanwhile
    /// goes on without one there: stored files are replaced whole.
    enum class NoLocks { Fail, GoOn };

    /// Creates the file when it is missing, and leaves it there.
    static std::expected<FileLock, Error> acquire(const std::filesystem::path& path, Duration wait,
                                                  mode_t mode = 0600, NoLocks no_locks = NoLocks::Fail);
    /// For whoever reads a stored file to change and replace it: the lock `FILE.lock`. Whoever holds that for
    /// 5 seconds has stopped.
    static std::expected<FileLock, Error> acquire_to_change(const std::filesystem::path& stored,
                                                            mode_t mode = 0600);

    /// The same for a file that is there only while the lock is held. One that nobody locks is taken for the
    /// lock of a program that only creates it, until `is_abandoned` says that it was left behind.
    static std::expected<FileLock, Error> acquire_by_creating(
        const std::filesystem::path& path, Duration wait, mode_t mode = 0600,
        const std::function<bool(const std::filesystem::path&)>& is_abandoned = older_than_10_seconds);
    /// One from the future is abandoned as well.
    static bool older_than_10_seconds(const std::filesystem::path& path);

    FileLock(FileLock&&) noexcept = default;
    ~FileLock();

    /// For a word about who holds it.
    const FileDescriptor& file() const { return file_; }

 private:
    explicit FileLock(FileDescriptor file, std::filesystem::path removed_after_use = {})
        : file_(std::move(file)), removed_after_use_(std::move(removed_after_use)) {}

    FileDescriptor file_;
    std::filesystem::path removed_after_use_;
};

}  // namespace quillomar::base
