#pragma once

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

 private:
    FileDescriptor fd_;
};

}  // namespace quillomar::base
