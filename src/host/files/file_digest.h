#pragma once

#include <atomic>
#include <expected>
#include <functional>
#include <memory>
#include <string>

#include "crypto/suite.h"
#include "host/files/rooted_dir.h"

namespace quillomar::host {

/// A file with the SHA-256 of all that was in it when it was opened. A log may grow meanwhile.
struct DigestedFile {
    SharedFile source;
    crypto::Hash sha256{};
};

/// Computes the digest of a file on a thread of its own, as a file can be large and a disk slow. At most
/// eight such threads run in the process.
class FileDigestJob {
 public:
    /// The error is a text.
    using Outcome = std::expected<DigestedFile, std::string>;
    /// `done` is called on that thread, once, unless the job was cancelled.
    static std::expected<FileDigestJob, FileRefusal> start(SharedFile file,
                                                           std::move_only_function<void(Outcome)> done);
    /// Cancels.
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
