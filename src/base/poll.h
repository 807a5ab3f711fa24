#pragma once

#include <expected>
#include <initializer_list>
#include <optional>
#include <stop_token>

#include "base/clock.h"
#include "base/file_descriptor.h"
#include "base/system_call.h"

/// Functions that wait for sockets, pipes and other threads. Without a deadline, they block until a stop is
/// requested.
namespace quillomar::base {

/// Returns the time after `timeout`, or std::nullopt if there is no timeout or the time can't be represented.
std::optional<Instant> deadline_after(std::optional<Duration> timeout);

/// Blocks until the descriptor is ready for `events` (POLLIN, POLLOUT) or has failed. Returns false if the
/// deadline has passed or a stop is requested.
std::expected<bool, IoError> wait_until_ready(int fd, short events, std::optional<Instant> deadline,
                                              const std::stop_token& stop = {});

/// Blocks until one of the descriptors is readable or has failed. Returns false if the deadline has passed or
/// a stop is requested. The caller then tries each descriptor without blocking.
std::expected<bool, IoError> wait_for_input(std::initializer_list<int> fds, std::optional<Instant> deadline,
                                            const std::stop_token& stop = {});

/// Returns false if a stop is requested before the deadline.
bool sleep_until(Instant deadline, const std::stop_token& stop);

/// Wakes a thread that is blocked in wait_for_input(). A loop that serves a socket and a channel passes its
/// waker to the channel, and waits for both descriptors. After it wakes up, it calls clear() and processes
/// all values in the channel.
class Waker {
 public:
    /// Ends the process if the system has no file descriptors left.
    Waker();
    /// Like the constructor, but returns an error instead of ending the process.
    static std::expected<Waker, IoError> create();
    /// Thread-safe. Can be called in a signal handler.
    void wake() const noexcept;
    void clear() const noexcept;
    int fd() const { return fd_.get(); }

 private:
    explicit Waker(FileDescriptor fd) : fd_(std::move(fd)) {}

    FileDescriptor fd_;
};

/// Repeats a non-blocking call whenever the descriptor is ready for `events`, until it succeeds or fails.
/// Returns the system's would-block error if the deadline has passed.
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
