#pragma once

#include "base/poll.h"
#include "base/socket_address.h"

namespace quillomar::base {

/// Base class of UDP and TCP sockets. One thread may read while others write. If a socket has several owners,
/// they share it with a std::shared_ptr.
class Socket {
 public:
    /// Returns the descriptor for wait_for_input().
    int fd() const { return fd_.get(); }
    std::expected<SocketAddress, IoError> local_address() const;

    /// Requests a buffer size from the system, which may grant less.
    Outcome<IoError> set_receive_buffer(std::size_t bytes);

 protected:
    explicit Socket(FileDescriptor fd) : fd_(std::move(fd)) {}
    Socket(Socket&&) noexcept = default;
    Socket& operator=(Socket&&) noexcept = default;
    ~Socket() = default;

    /// Creates a socket for the family of `address`.
    static std::expected<FileDescriptor, IoError> open(const SocketAddress& address, int type);
    static Outcome<IoError> bind_to(int fd, const SocketAddress& address);
    Outcome<IoError> set_option(int level, int name, int value);

 private:
    FileDescriptor fd_;
};

}  // namespace quillomar::base
