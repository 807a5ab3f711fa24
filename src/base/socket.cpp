#include "base/socket.h"

#include <sys/socket.h>

#include "base/native_address.h"

namespace quillomar::base {

std::expected<FileDescriptor, IoError> Socket::open(const SocketAddress& address, int type) {
    int family = address.ip.is_v4() ? AF_INET : AF_INET6;
    FileDescriptor fd(::socket(family, type | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!fd) return fail(IoError::last());
    return fd;
}

Outcome<IoError> Socket::bind_to(int fd, const SocketAddress& address) {
    NativeAddress native(address);
    if (::bind(fd, native.get(), native.length) != 0) return fail(IoError::last());
    return {};
}

std::expected<SocketAddress, IoError> Socket::local_address() const {
    NativeAddress native;
    if (::getsockname(fd(), native.get(), &native.length) != 0) return fail(IoError::last());
    return native.address();
}

Outcome<IoError> Socket::set_option(int level, int name, int value) {
    if (::setsockopt(fd(), level, name, &value, sizeof value) != 0) return fail(IoError::last());
    return {};
}

Outcome<IoError> Socket::set_receive_buffer(std::size_t bytes) {
    return set_option(SOL_SOCKET, SO_RCVBUF, static_cast<int>(bytes));
}

}  // namespace quillomar::base
