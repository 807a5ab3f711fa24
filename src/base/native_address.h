#pragma once

#include <sys/socket.h>

#include <optional>

#include "base/socket_address.h"

namespace quillomar::base {

/// A SocketAddress in the form that system calls take and fill.
struct NativeAddress {
    sockaddr_storage storage{};
    socklen_t length = sizeof(sockaddr_storage);

    NativeAddress() = default;
    explicit NativeAddress(const SocketAddress& address);

    int family() const { return storage.ss_family; }
    sockaddr* get() { return reinterpret_cast<sockaddr*>(&storage); }
    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&storage); }

    /// 0.0.0.0:0 for a family that is neither IPv4 nor IPv6.
    SocketAddress address() const;
};

/// The address in a sockaddr of the system's own lists; nothing for families other than IPv4 and IPv6.
std::optional<SocketAddress> socket_address_of(const sockaddr* native);

}  // namespace quillomar::base
