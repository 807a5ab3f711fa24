/*
 * Waits for descriptors with ppoll(), up to a deadline or a stop request. The public functions
 * build the list of descriptors and hand it to the poll_until() that takes a stop token. That one
 * adds an eventfd of the thread to the list, which a stop callback writes to, so that a stop ends
 * the blocking call. If no eventfd can be made, poll_in_steps() looks at the token at intervals
 * instead.
 */
#include "base/poll.h"

#include <poll.h>
#include <sys/eventfd.h>

#include <cerrno>
#include <span>
#include <vector>

#include "base/end_process.h"

namespace quillomar::base {
namespace {

std::expected<bool, IoError> poll_until(std::span<pollfd> entries, std::optional<Instant> deadline) {
    while (true) {
        // Stays zero if the deadline has passed, so that ppoll() still checks the descriptors once
        // without blocking.
        timespec left{};
        if (Instant now = monotonic_now(); deadline && *deadline > now) {
            Duration wait = *deadline - now;
            left.tv_sec = static_cast<time_t>(wait / 1s);
            left.tv_nsec = static_cast<long>((wait % 1s).count());
        }
        int ready = ::ppoll(entries.data(), entries.size(), deadline ? &left : nullptr, nullptr);
        if (ready >= 0) return ready > 0;
        // After a signal, the loop computes the time left anew, so interruptions don't prolong the
        // wait.
        if (errno != EINTR) return fail(IoError::last());
    }
}

/// Like poll_until() without a stop token, but checks regularly whether a stop was requested.
std::expected<bool, IoError> poll_in_steps(std::span<pollfd> entries, std::optional<Instant> deadline,
                                           const std::stop_token& stop) {
    constexpr Duration kStep = 50ms;
    while (!stop.stop_requested()) {
        const Instant step = monotonic_now() + kStep;
        // The last step ends at the deadline: a wait of 120ms takes steps of 50, 50 and 20ms.
        const bool is_last = deadline && *deadline <= step;
        TRY(const bool ready, poll_until(entries, is_last ? *deadline : step));
        if (ready || is_last) return ready;
    }
    return false;
}

/// Like poll_until() without a stop token, but returns false as soon as a stop is requested.
std::expected<bool, IoError> poll_until(std::vector<pollfd> entries, std::optional<Instant> deadline,
                                        const std::stop_token& stop) {
    if (!stop.stop_possible()) return poll_until(entries, deadline);
    thread_local std::optional<Waker> waker;  // used only for the waits of this thread
    if (!waker) {
        auto made = Waker::create();
        if (!made) return poll_in_steps(entries, deadline, stop);
        waker = *std::move(made);
    }
    entries.push_back({waker->fd(), POLLIN, 0});
    // A stop that was requested before makes the constructor call wake() at once. The destructor
    // waits for a callback that is still running in another thread, so no wake() can follow the
    // clear() below.
    const auto ready = [&] {
        const std::stop_callback wake(stop, [&waker = *waker] { waker.wake(); });
        return poll_until(entries, deadline);
    }();
    if (!stop.stop_requested()) return ready;
    // Otherwise the next stoppable wait of this thread would end at once.
    waker->clear();
    return false;
}

}  // namespace

std::optional<Instant> deadline_after(std::optional<Duration> timeout) {
    if (!timeout) return std::nullopt;
    Instant now = monotonic_now();
    // Compares before adding, because the sum could overflow.
    if (*timeout > Instant::max() - now) return std::nullopt;
    return now + *timeout;
}

std::expected<bool, IoError> wait_until_ready(int fd, short events, std::optional<Instant> deadline,
                                              const std::stop_token& stop) {
    return poll_until({{fd, events, 0}}, deadline, stop);
}

std::expected<bool, IoError> wait_for_input(std::initializer_list<int> fds, std::optional<Instant> deadline,
                                            const std::stop_token& stop) {
    std::vector<pollfd> entries;
    for (int fd : fds) entries.push_back({fd, POLLIN, 0});
    return poll_until(std::move(entries), deadline, stop);
}

bool sleep_until(Instant deadline, const std::stop_token& stop) {
    (void)poll_until({}, deadline, stop);
    return !stop.stop_requested();
}

std::expected<Waker, IoError> Waker::create() {
    // Without EFD_NONBLOCK, clear() would block if nobody has called wake().
    FileDescriptor fd(::eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC));
    if (!fd) return fail(IoError::last());
    return Waker(std::move(fd));
}

Waker::Waker() {
    auto made = create();
    if (!made) end_process("cannot create a waker: " + made.error().message());
    fd_ = std::move(made->fd_);
}

void Waker::wake() const noexcept {
    int error = errno;  // a signal handler must not change errno
    eventfd_write(fd(), 1);
    errno = error;
}

void Waker::clear() const noexcept {
    eventfd_t count;
    eventfd_read(fd(), &count);
}

}  // namespace quillomar::base
