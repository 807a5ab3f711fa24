#include "client/bridge/call_threads.h"

#include "base/immortal.h"

namespace quillomar::client::bridge {
namespace {

/// An idle thread ends after this time.
constexpr Duration kPatience = 10s;

}  // namespace

CallThreads& CallThreads::of_process() {
    static auto& threads = base::immortal<CallThreads>();
    return threads;
}

Outcome<base::IoError> CallThreads::run(Work work) {
    const bool handed_on = free_.change([&](Free& free) {
        if (free.waiting.size() >= free.idle) return false;
        free.waiting.push_back(std::move(work));
        return true;
    });
    if (handed_on) return {};
    TRY(base::Thread thread, base::Thread::start("quillomar-call", [this, work = std::move(work)]() mutable {
            work();
            work_on();
        }));
    thread.detach();
    return {};
}

std::optional<CallThreads::Work> CallThreads::Free::take() {
    if (waiting.empty()) return std::nullopt;
    std::optional<Work> work(std::move(waiting.front()));
    waiting.pop_front();
    --idle;
    return work;
}

void CallThreads::work_on() {
    while (true) {
        free_.change([](Free& free) { ++free.idle; });
        auto work =
            free_.wait_until(base::monotonic_now() + kPatience, [](Free& free) { return free.take(); });
        if (!work) {
            work = free_.change([](Free& free) {
                auto late = free.take();
                if (!late) --free.idle;
                return late;
            });
        }
        if (!work) return;
        (*work)();
    }
}

void CallThreads::run_in_order(Work work) {
    const bool running = ordered_.change([&](Ordered& ordered) {
        ordered.waiting.push_back(std::move(work));
        return std::exchange(ordered.running, true);
    });
    if (!running && !run([this] { run_ordered(); })) run_ordered();
}

void CallThreads::run_ordered() {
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
