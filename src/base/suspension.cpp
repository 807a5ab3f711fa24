#include "base/suspension.h"

#include <sys/timerfd.h>

#include <ctime>

#include "base/poll.h"

namespace quillomar::base {
namespace {

Duration read(clockid_t clock) {
    timespec time{};
    ::clock_gettime(clock, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

}  // namespace

Duration time_suspended() {
    const Duration running = read(CLOCK_MONOTONIC);
    return read(CLOCK_BOOTTIME) - running;
}

bool sleep_including_suspend(Duration time, const std::stop_token& stop) {
    const FileDescriptor timer(::timerfd_create(CLOCK_BOOTTIME, TFD_CLOEXEC));
    const itimerspec end{.it_interval = {},
                         .it_value = {.tv_sec = static_cast<time_t>(time / 1s),
                                      .tv_nsec = static_cast<long>((time % 1s).count())}};
    const bool set = timer && ::timerfd_settime(timer.get(), 0, &end, nullptr) == 0;
    if (!set) return sleep_until(monotonic_now() + time, stop);
    (void)wait_for_input({timer.get()}, std::nullopt, stop);
    return !stop.stop_requested();
}

}  // namespace quillomar::base
