#pragma once

#include <filesystem>
#include <functional>
#include <variant>

#include "base/clock.h"
#include "base/files.h"

namespace quillomar::base {

/// An exclusive lock on a file. The file's contents are irrelevant. Other processes, and other locks in this
/// process, wait until it is released. The system releases it when the process ends, even after a crash.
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

    /// What to do on file systems that don't support locks, such as some network shares.
    enum class IfUnsupported {
        Fail,
        Proceed,  ///< without a lock, for callers that can live with a lost change
    };

    /// Creates the file if it is missing, and leaves it there. Blocks for up to `wait`.
    static std::expected<FileLock, Error> acquire(const std::filesystem::path& path, Duration wait,
                                                  mode_t mode = 0600,
                                                  IfUnsupported if_unsupported = IfUnsupported::Fail);
    /// Locks `FILE.lock`, for callers that read a stored file and replace it. Blocks for up to 5 seconds.
    /// Proceeds if locks aren't supported.
    static std::expected<FileLock, Error> acquire_to_change(const std::filesystem::path& stored,
                                                            mode_t mode = 0600);

    /// Like acquire_to_change(), but locks `path` itself, and removes the file after use. Other programs may
    /// create the file without locking it: such a file also counts as a lock, until `is_abandoned` returns
    /// true for it.
    static std::expected<FileLock, Error> acquire_by_creating(
        const std::filesystem::path& path, Duration wait, mode_t mode = 0600,
        const std::function<bool(const std::filesystem::path&)>& is_abandoned = older_than_10_seconds);
    /// Also returns true if the file's time is in the future.
    static bool older_than_10_seconds(const std::filesystem::path& path);

    FileLock(FileLock&&) noexcept = default;
    ~FileLock();

    /// Allows the caller to write information about the owner into the file.
    const FileDescriptor& file() const { return file_; }

 private:
    explicit FileLock(FileDescriptor file, std::filesystem::path removed_after_use = {})
        : file_(std::move(file)), removed_after_use_(std::move(removed_after_use)) {}

    FileDescriptor file_;
    std::filesystem::path removed_after_use_;
};

}  // namespace quillomar::base
