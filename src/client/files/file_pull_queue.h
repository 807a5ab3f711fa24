#pragma once

#include <deque>
#include <memory>
#include <mutex>

#include "base/thread.h"
#include "client/files/file_pull.h"

namespace quillomar::client {

/// Whoever wants a file and doesn't wait for it.
class QueuedPull : public FilePullObserver {
 public:
    /// The last call, on the queue's thread or on that which cancels.
    virtual void on_end(std::expected<PulledFile, transport::ConnectError> outcome) = 0;
};

/// Pulls the files of a session one after the other: a host sends one at a time. Any thread may call it.
class FilePullQueue {
 public:
    explicit FilePullQueue(std::shared_ptr<FileTransfers> transfers) : transfers_(std::move(transfers)) {}
    ~FilePullQueue() { transfers_->end_session(); }

    void add(FilePullRequest request, std::shared_ptr<QueuedPull> pull);
    /// Ends a pull that waits or runs, and tells the host of any other transfer that it is over.
    Outcome<transport::ConnectError> cancel(std::uint64_t transfer_id);

 private:
    struct Waiting {
        FilePullRequest request;
        std::shared_ptr<QueuedPull> pull;
    };

    void work();
    std::optional<Waiting> next();

    const std::shared_ptr<FileTransfers> transfers_;
    std::mutex waiting_lock_;
    std::deque<Waiting> waiting_;
    bool working_ = false;
    base::Thread worker_;  // last, so that it ends before the rest goes
};

}  // namespace quillomar::client
