#pragma once

#include <expected>
#include <initializer_list>
#include <optional>
#include <stop_token>

#include "base/clock.h"
#include "base/file_descriptor.h"
#include "base/system_call.h"

/// Waiting for sockets, pipes and other threads. Without a deadline a wait has no end, unless a stop is
/// requested.
namespace quillomar::base {

/// A moment `timeout` from now; nothing when there is no timeout, or the clock can't hold the sum.
std::optional<Instant> deadline_after(std::optional<Duration> timeout);

/// Waits until the descriptor is ready for `events` (POLLIN, POLLOUT) or has failed; false when the deadline
/// passes or the stop comes.
std::expected<bool, IoError> wait_until_ready(int fd, short events, std::optional<Instant> deadline,
                                              const std::stop_token& stop = {});

/// Waits until one of the descriptors has something to read or has failed; false when the deadline passes or
/// the stop comes. The caller then tries each source without waiting.
std::expected<bool, IoError> wait_for_input(std::initializer_list<int> fds, std::optional<Instant> deadline,
                                            const std::stop_token& stop = {});

/// False when the stop comes first.
bool sleep_until(Instant deadline, const std::stop_token& stop);

/// Ends another thread's wait_for_input(). A loop that serves a socket and a channel gives its waker to the
/// channel and waits for both descriptors; then it calls clear() and takes everything that the channel holds.
class Waker {
 public:
    /// Ends the process when the system has no descriptor left.
    Waker();
    /// The same for whoever can do without.
    static std::expected<Waker, IoError> create();
    /// Safe from any thread and from a signal handler.
    void wake() const noexcept;
    void clear() const noexcept;
    int fd() const { return fd_.get(); }

 private:
    explicit Waker(FileDescriptor fd) : fd_(std::move(fd)) {}

    FileDescriptor fd_;
};

/// Does a non-blocking call again as the descriptor becomes ready for `events`, until it succeeds or fails.
/// When the deadline passes, the error is the system's own would-block error.
template <typename Call>
std::expected<std::size_t, IoError> retry_when_ready(int fd, short events, std::optional<Instant> deadline,
                                                     Call&& call) {
    while (true) {
        auto result = retry_interrupted(call);
        if (result || result.error().kind() != IoErrorKind::WouldBlock) return result;
        TRY(bool ready, wait_until_ready(fd, events, deadline));
        if (!ready) return result;
    }
}

}  // namespace quillomar::base
