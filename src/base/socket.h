#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "base/poll.h"
#include "base/socket_address.h"

namespace quillomar::base {

/// What UDP and TCP sockets have in common. One thread may read while others write; a socket used by several
/// owners is held in a std::shared_ptr.
class Socket {
 public:
    /// For wait_for_input().
    int fd() const { return fd_.get(); }
    std::expected<SocketAddress, IoError> local_address() const;

    /// How long a read waits; nothing (the value at first) means for ever. Refuses a duration of zero.
    Outcome<IoError> set_read_timeout(std::optional<Duration> timeout);
    std::optional<Duration> read_timeout() const;

    /// Asks the system for buffers of this size; it may grant less.
    Outcome<IoError> set_receive_buffer(std::size_t bytes);
    Outcome<IoError> set_send_buffer(std::size_t bytes);

 protected:
    explicit Socket(FileDescriptor fd) : fd_(std::move(fd)) {}
    Socket(Socket&& other) noexcept : fd_(std::move(other.fd_)), read_timeout_(other.read_timeout_.load()) {}
    Socket& operator=(Socket&& other) noexcept {
        fd_ = std::move(other.fd_);
        read_timeout_ = other.read_timeout_.load();
        return *this;
    }
    ~Socket() = default;

    /// A new socket for the family of `address`.
    static std::expected<FileDescriptor, IoError> open(const SocketAddress& address, int type);
    static Outcome<IoError> bind_to(int fd, const SocketAddress& address);
    Outcome<IoError> set_option(int level, int name, int value);
    /// When a read that starts now gives up.
    std::optional<Instant> read_deadline() const;

 private:
    FileDescriptor fd_;
    std::atomic<std::int64_t> read_timeout_{0};  // in nanoseconds, 0 for none
};

}  // namespace quillomar::base
