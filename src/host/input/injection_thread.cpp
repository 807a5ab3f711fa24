#include "host/input/injection_thread.h"

#include "base/end_process.h"
#include "host/input/input_injection.h"

namespace quillomar::host {

InjectionThread::InjectionThread(PlatformBackend& backend, std::shared_ptr<const base::Waker> session)
    : backend_(backend), session_(std::move(session)) {
    auto thread = base::Thread::start("input", [this](const std::stop_token& stop) { run(stop); });
    if (!thread) base::end_process("failed to spawn thread");
    thread_ = *std::move(thread);
}

InjectionThread::~InjectionThread() {
    thread_.request_stop();
    thread_.join();
    backend_.release_input();
}

void InjectionThread::inject(Task task) {
    if (tasks_.try_send(std::move(task)) == base::Sent::Ok) ++submitted_;
}

/// Blocks while the desktop ignores input, until the deadline.
void InjectionThread::wait_for_desktop(Instant deadline, const std::stop_token& stop) {
    constexpr Duration kCheckInterval = 10ms;
    while (!backend_.ready_for_input() && base::monotonic_now() < deadline &&
           base::sleep_until(base::monotonic_now() + kCheckInterval, stop)) {
    }
}

void InjectionThread::run(const std::stop_token& stop) {
    while (const auto task = tasks_.recv(stop)) {
        if (task->sequenced) wait_for_desktop(task->received + kMaxDelay, stop);
        if (stop.stop_requested()) return;
        const bool happened = inject_input_event(task->event, backend_, task->sequenced).has_value();
        progress_.change([&](Progress& progress) {
            ++progress.tasks;
            if (!task->sequenced) return;
            progress.last_id = task->event.event_id;
            progress.all_succeeded &= happened;
        });
        session_->wake();
    }
}

}  // namespace quillomar::host
