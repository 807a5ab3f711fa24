#include "client/files/file_pull_queue.h"

#include <algorithm>

#include "client/files/pull_destination.h"

namespace quillomar::client {
namespace {

using transport::connect_error::Io;
using transport::connect_error::Protocol;

/// Larger files use the whole bandwidth on their own, so downloading them at the same time isn't faster.
constexpr std::uint64_t kMaxConcurrentBytes = 1 << 20;

}  // namespace

FilePullQueue::~FilePullQueue() {
    transfers_->end_session();
    pulls_.change([](Pulls& pulls) { pulls.ended = true; });
}

void FilePullQueue::add(FilePullRequest request, std::shared_ptr<QueuedPull> pull) {
    if (auto started = start_worker(); !started) return pull->on_end(fail(Io{started.error()}));
    pulls_.change([&](Pulls& pulls) { pulls.waiting.push_back({std::move(request), std::move(pull)}); });
}

/// Starts another thread, unless there are as many as files that the host sends at the same time.
Outcome<base::IoError> FilePullQueue::start_worker() {
    std::lock_guard lock(workers_lock_);
    if (workers_.size() >= transfers_->concurrent_files()) return {};
    auto worker = base::Thread::start("quillomar-file-pulls", [this] { work(); });
    if (worker) {
        workers_.push_back(*std::move(worker));
    } else if (workers_.empty()) {
        return fail(worker.error());
    }
    return {};
}

bool FilePullQueue::first_may_begin(const Pulls& pulls) const {
    if (pulls.waiting.empty()) return false;
    if (pulls.running == 0) return true;
    const std::uint64_t bytes = pulls.running_bytes + pulls.waiting.front().request.expected_size;
    return pulls.running < transfers_->concurrent_files() && bytes <= kMaxConcurrentBytes;
}

void FilePullQueue::work() {
    while (true) {
        std::optional<Waiting> one;
        bool folder_changed = false;
        pulls_.wait_until(Instant::max(), [&](Pulls& pulls) {
            if (!first_may_begin(pulls)) return pulls.ended && pulls.waiting.empty();
            one = std::move(pulls.waiting.front());
            pulls.waiting.pop_front();
            ++pulls.running;
            pulls.running_bytes += one->request.expected_size;
            folder_changed = std::exchange(pulls.newest_folder, one->request.folder) != one->request.folder;
            return true;
        });
        if (!one) return;
        if (folder_changed) remove_old_partial_files(one->request.folder);
        one->pull->on_end(pull_file_to_directory_observed(*transfers_, one->request, *one->pull));
        pulls_.change([&](Pulls& pulls) {
            --pulls.running;
            pulls.running_bytes -= one->request.expected_size;
        });
    }
}

Outcome<transport::ConnectError> FilePullQueue::cancel(std::uint64_t transfer_id) {
    const auto waiting = pulls_.change([&](Pulls& pulls) -> std::shared_ptr<QueuedPull> {
        const auto found = std::ranges::find(pulls.waiting, transfer_id,
                                             [](const Waiting& one) { return one.request.transfer_id; });
        if (found == pulls.waiting.end()) return nullptr;
        std::shared_ptr<QueuedPull> pull = std::move(found->pull);
        pulls.waiting.erase(found);
        return pull;
    });
    if (!waiting) return transfers_->cancel_file_transfer(transfer_id);
    waiting->on_end(fail(Protocol{"file transfer cancelled"}));
    return {};
}

}  // namespace quillomar::client
