#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "base/poll.h"
#include "base/socket_address.h"

namespace quillomar::base {

/// A time-out that one thread may change while another uses it; nothing means for ever.
class Timeout {
 public:
    Timeout() = default;
    Timeout(const Timeout& other) : nanoseconds_(other.nanoseconds_.load()) {}
    Timeout& operator=(const Timeout& other) {
        nanoseconds_ = other.nanoseconds_.load();
        return *this;
    }

    void set(std::optional<Duration> timeout) { nanoseconds_ = timeout ? timeout->count() : kForEver; }
    std::optional<Duration> get() const {
        std::int64_t nanoseconds = nanoseconds_;
        return nanoseconds == kForEver ? std::nullopt : std::optional(Duration(nanoseconds));
    }
    /// When something that starts now gives up.
    std::optional<Instant> deadline() const { return deadline_after(get()); }

 private:
    static constexpr std::int64_t kForEver = -1;

    std::atomic<std::int64_t> nanoseconds_{kForEver};
};

/// What UDP and TCP sockets have in common. One thread may read while others write; a socket used by several
/// owners is held in a std::shared_ptr.
class Socket {
 public:
    /// For wait_for_input().
    int fd() const { return fd_.get(); }
    std::expected<SocketAddress, IoError> local_address() const;

    /// How long a read waits; nothing (the value at first) means for ever. Refuses a duration of zero.
    Outcome<IoError> set_read_timeout(std::optional<Duration> timeout);
    std::optional<Duration> read_timeout() const { return read_timeout_.get(); }

    /// Asks the system for a buffer of this size; it may grant less.
    Outcome<IoError> set_receive_buffer(std::size_t bytes);

 protected:
    explicit Socket(FileDescriptor fd) : fd_(std::move(fd)) {}
    Socket(Socket&&) noexcept = default;
    Socket& operator=(Socket&&) noexcept = default;
    ~Socket() = default;

    /// A new socket for the family of `address`.
    static std::expected<FileDescriptor, IoError> open(const SocketAddress& address, int type);
    static Outcome<IoError> bind_to(int fd, const SocketAddress& address);
    Outcome<IoError> set_option(int level, int name, int value);
    std::optional<Instant> read_deadline() const { return read_timeout_.deadline(); }

 private:
    FileDescriptor fd_;
    Timeout read_timeout_;
};

}  // namespace quillomar::base
