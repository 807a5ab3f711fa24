#pragma once

#include <deque>
#include <memory>
#include <mutex>
#include <vector>

#include "base/thread.h"
#include "client/files/file_pull.h"

namespace quillomar::client {

/// Whoever wants a file and doesn't wait for it.
class QueuedPull : public FilePullObserver {
 public:
    /// The last call, on the queue's thread or on that which cancels.
    virtual void on_end(std::expected<PulledFile, transport::ConnectError> outcome) = 0;
};

/// Pulls the files of a session in the order in which they were added: small ones together, as many as the
/// host sends at a time, and a large one by itself. Any thread may call it.
class FilePullQueue {
 public:
    explicit FilePullQueue(std::shared_ptr<FileTransfers> transfers) : transfers_(std::move(transfers)) {}
    ~FilePullQueue();

    void add(FilePullRequest request, std::shared_ptr<QueuedPull> pull);
    /// Ends a pull that waits or runs, and tells the host of any other transfer that it is over.
    Outcome<transport::ConnectError> cancel(std::uint64_t transfer_id);

 private:
    struct Waiting {
        FilePullRequest request;
        std::shared_ptr<QueuedPull> pull;
    };
    struct Pulls {
        std::deque<Waiting> waiting;
        std::size_t running = 0;
        std::uint64_t running_bytes = 0;  ///< as far as they were known beforehand
        bool ended = false;
    };

    Outcome<base::IoError> start_worker();
    void work();
    bool first_may_begin(const Pulls& pulls) const;

    const std::shared_ptr<FileTransfers> transfers_;
    base::Guarded<Pulls> pulls_;
    std::mutex workers_lock_;
    std::vector<base::Thread> workers_;  // last, so that they end before the rest goes
};

}  // namespace quillomar::client
