#pragma once

#include <deque>
#include <memory>
#include <mutex>
#include <vector>

#include "base/thread.h"
#include "client/files/file_pull.h"

namespace quillomar::client {

/// A download that runs in the background.
class QueuedPull : public FilePullObserver {
 public:
    /// Called last, on a thread of the queue or on the thread that cancels the download.
    virtual void on_end(std::expected<PulledFile, transport::ConnectError> outcome) = 0;
};

/// Downloads the files of a session in the order in which they were added. Small files are downloaded at the
/// same time, as many as the host supports, and large files one by one. Thread-safe.
class FilePullQueue {
 public:
    explicit FilePullQueue(std::shared_ptr<FileTransfers> transfers) : transfers_(std::move(transfers)) {}
    ~FilePullQueue();

    void add(FilePullRequest request, std::shared_ptr<QueuedPull> pull);
    /// Cancels a queued or running download. For all other transfers, only notifies the host.
    Outcome<transport::ConnectError> cancel(std::uint64_t transfer_id);

 private:
    struct Waiting {
        FilePullRequest request;
        std::shared_ptr<QueuedPull> pull;
    };
    struct Pulls {
        std::deque<Waiting> waiting;
        std::size_t running = 0;
        std::uint64_t running_bytes = 0;  ///< total expected size of the running downloads
        std::filesystem::path newest_folder;
        bool ended = false;
    };

    Outcome<base::IoError> start_worker();
    void work();
    bool first_may_begin(const Pulls& pulls) const;

    const std::shared_ptr<FileTransfers> transfers_;
    base::Guarded<Pulls> pulls_;
    std::mutex workers_lock_;
    std::vector<base::Thread> workers_;  // last, so that they end before the other members are destroyed
};

}  // namespace quillomar::client
