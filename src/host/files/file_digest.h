#pragma once

#include <atomic>
#include <expected>
#include <functional>
#include <memory>
#include <string>

#include "crypto/suite.h"
#include "host/files/rooted_dir.h"

namespace quillomar::host {

/// A file with the SHA-256 digest of its content at the time when it was opened. Log files can grow in the
/// meantime.
struct DigestedFile {
    SharedFile source;
    crypto::Hash sha256{};
};

/// Computes the digest of a file on a separate thread, because files can be large and disks slow. The process
/// runs up to eight such threads.
class FileDigestJob {
 public:
    /// Errors are messages for the log.
    using Outcome = std::expected<DigestedFile, std::string>;
    /// Calls `done` on the new thread, unless the job is cancelled.
    static std::expected<FileDigestJob, FileRefusal> start(SharedFile file,
                                                           std::move_only_function<void(Outcome)> done);
    /// Cancels the job.
    ~FileDigestJob() {
        if (cancelled_) *cancelled_ = true;
    }
    FileDigestJob(FileDigestJob&&) = default;
    FileDigestJob& operator=(FileDigestJob&&) = delete;

 private:
    explicit FileDigestJob(std::shared_ptr<std::atomic<bool>> cancelled) : cancelled_(std::move(cancelled)) {}

    std::shared_ptr<std::atomic<bool>> cancelled_;
};

}  // namespace quillomar::host
