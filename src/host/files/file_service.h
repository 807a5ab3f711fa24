#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <variant>

#include "base/channel.h"
#include "base/guarded.h"
#include "base/thread.h"
#include "host/files/file_dispatcher.h"
#include "host/link/channel_link.h"
#include "host/link/session_part.h"

namespace quillomar::host {

/// Serves a session's file channel on a separate thread, so that slow disks and large files don't delay the
/// video. The stream loop passes on the frames of this channel and limits the bandwidth.
///
/// On a busy computer, the stream loop can need seconds to encode a video frame, and answers nothing in the
/// meantime. The service then sends an empty message every second. Otherwise, the controller would assume
/// that the connection is lost.
class FileService : public SessionPart {
 public:
    /// Takes over the encryption of the file channel from the link. Errors are messages for the log.
    static std::expected<std::unique_ptr<FileService>, std::string> start(SessionLink& link,
                                                                          FileAccess access);
    /// Doesn't wait for a thread that is blocked by an unresponsive disk.
    ~FileService() override;

    /// Handles a frame of the file channel. Drops it if the queue is full. The controller then sends it
    /// again.
    void receive(ReceivedFrame frame);
    /// Sets the number of bytes that can be sent at a time; 0 while other data needs the bandwidth. On a slow
    /// network, `path_bytes_per_second` is the sending rate for all data, and files use only what other data
    /// leaves. On a fast network, it is 0.
    ///
    /// The stream loop calls this all the time, unless it is busy.
    void allow(std::uint64_t bytes, std::uint64_t path_bytes_per_second) {
        shared_->allowance = bytes;
        shared_->path_bytes_per_second = path_bytes_per_second;
        shared_->allowed_at = base::monotonic_now();
    }
    void restart(Instant now) override;

 private:
    explicit FileService(SessionLink& link) : link_(link) {}

    struct Digest {
        std::uint64_t job;
        FileDigestJob::Outcome outcome;
    };
    using Event = std::variant<ReceivedFrame, Digest>;
    struct Shared {
        base::Channel<Event> events{2048};  ///< more than there can be acknowledgements in flight
        std::atomic<std::uint64_t> allowance = 0;
        std::atomic<std::uint64_t> path_bytes_per_second = 0;  ///< 0 if the network is fast
        /// Time of the last call of allow(). If it is long ago, the stream loop is busy.
        std::atomic<Instant> allowed_at = base::monotonic_now();
        base::Guarded<std::optional<ChannelLink>> next_link;  ///< set by restart()
    };
    class Worker;

    SessionLink& link_;
    std::shared_ptr<Shared> shared_ = std::make_shared<Shared>();
    base::Thread thread_;
    base::Thread cleaner_;  ///< runs if the shared folder is writable
};

}  // namespace quillomar::host
