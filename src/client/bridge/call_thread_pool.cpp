#include "client/bridge/call_thread_pool.h"

#include "base/make_leaked.h"

namespace quillomar::client::bridge {
namespace {

/// An idle thread ends after this time.
constexpr Duration kTimeout = 10s;

}  // namespace

CallThreadPool& CallThreadPool::instance() {
    static auto& threads = base::make_leaked<CallThreadPool>();
    return threads;
}

Outcome<base::IoError> CallThreadPool::run(Work work) {
    {
        const std::lock_guard lock(pool_lock_);
        if (waiting_.size() < idle_) {
            waiting_.push_back(std::move(work));
            arrival_.notify_one();
            return {};
        }
    }
    TRY(base::Thread thread, base::Thread::start("quillomar-call", [this, work = std::move(work)]() mutable {
            work();
            work_on();
        }));
    thread.detach();
    return {};
}

void CallThreadPool::work_on() {
    std::unique_lock lock(pool_lock_);
    while (true) {
        ++idle_;
        arrival_.wait_until(lock, base::monotonic_now() + kTimeout, [this] { return !waiting_.empty(); });
        --idle_;
        if (waiting_.empty()) return;
        {
            Work work = std::move(waiting_.front());
            waiting_.pop_front();
            lock.unlock();
            work();
        }
        lock.lock();
    }
}

void CallThreadPool::run_in_order(Work work) {
    const bool running = ordered_.change([&](Ordered& ordered) {
        ordered.waiting.push_back(std::move(work));
        return std::exchange(ordered.running, true);
    });
    if (!running && !run([this] { run_ordered(); })) run_ordered();
}

void CallThreadPool::run_ordered() {
    const auto next = [](Ordered& ordered) -> std::optional<Work> {
        ordered.running = !ordered.waiting.empty();
        if (!ordered.running) return std::nullopt;
        std::optional<Work> work(std::move(ordered.waiting.front()));
        ordered.waiting.pop_front();
        return work;
    };
    while (auto work = ordered_.change(next)) (*work)();
}

}  // namespace quillomar::client::bridge
