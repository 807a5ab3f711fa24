#pragma once

#include <filesystem>
#include <optional>
#include <variant>

#include "base/clock.h"
#include "base/files.h"

namespace quillomar::base {

/// Holds an exclusive advisory lock on a file, whose content means nothing and which stays in place. Other
/// processes and other locks of this process wait for it; the system releases it when the process ends,
/// however it ends.
class AdvisoryLock {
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

    /// Creates the file when it is missing. Waits at most `wait`, or without end.
    static std::expected<AdvisoryLock, Error> acquire(const std::filesystem::path& path,
                                                      std::optional<Duration> wait, mode_t mode = 0600);

 private:
    explicit AdvisoryLock(FileDescriptor file) : file_(std::move(file)) {}
    FileDescriptor file_;
};

/// A lock that is held as long as its file exists, so a process that dies leaves it locked. The holder
/// removes the file when it goes, unless another has taken the lock over.
class LockFile {
 public:
    /// Fails with AlreadyExists when the lock is held.
    static std::expected<LockFile, IoError> create(const std::filesystem::path& path, mode_t mode);
    LockFile(LockFile&&) noexcept = default;
    ~LockFile();

    /// For a word about who holds it.
    const FileDescriptor& file() const { return file_; }

 private:
    LockFile(FileDescriptor file, std::filesystem::path path)
        : file_(std::move(file)), path_(std::move(path)) {}

    FileDescriptor file_;
    std::filesystem::path path_;
};

}  // namespace quillomar::base
