#include "client/files/file_pull_queue.h"

#include <algorithm>

namespace quillomar::client {

using transport::connect_error::Io;
using transport::connect_error::Protocol;

void FilePullQueue::add(FilePullRequest request, std::shared_ptr<QueuedPull> pull) {
    std::unique_lock lock(waiting_lock_);
    if (!working_) {
        auto worker = base::Thread::start("quillomar-file-pulls", [this] { work(); });
        if (!worker) {
            lock.unlock();
            return pull->on_end(fail(Io{worker.error()}));
        }
        worker_ = *std::move(worker);  // the one before has nothing left to do
        working_ = true;
    }
    waiting_.push_back({std::move(request), std::move(pull)});
}

std::optional<FilePullQueue::Waiting> FilePullQueue::next() {
    std::lock_guard lock(waiting_lock_);
    working_ = !waiting_.empty();
    if (!working_) return std::nullopt;
    Waiting first = std::move(waiting_.front());
    waiting_.pop_front();
    return first;
}

void FilePullQueue::work() {
    while (auto one = next()) {
        one->pull->on_end(pull_file_to_directory_observed(*transfers_, one->request, *one->pull));
    }
}

Outcome<transport::ConnectError> FilePullQueue::cancel(std::uint64_t transfer_id) {
    std::unique_lock lock(waiting_lock_);
    const auto waiting =
        std::ranges::find(waiting_, transfer_id, [](const Waiting& one) { return one.request.transfer_id; });
    if (waiting == waiting_.end()) {
        lock.unlock();
        return transfers_->cancel_file_transfer(transfer_id);
    }
    const std::shared_ptr<QueuedPull> pull = std::move(waiting->pull);
    waiting_.erase(waiting);
    lock.unlock();
    pull->on_end(fail(Protocol{"file transfer cancelled"}));
    return {};
}

}  // namespace quillomar::client
