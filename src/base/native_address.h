#pragma once

#include <sys/socket.h>

#include <optional>

#include "base/socket_address.h"

namespace quillomar::base {

/// A SocketAddress in the format of system calls.
struct NativeAddress {
    sockaddr_storage storage{};
    socklen_t length = sizeof(sockaddr_storage);

    NativeAddress() = default;
    explicit NativeAddress(const SocketAddress& address);

    int family() const { return storage.ss_family; }
    sockaddr* get() { return reinterpret_cast<sockaddr*>(&storage); }
    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&storage); }

    /// Returns 0.0.0.0:0 if the family is neither IPv4 nor IPv6.
    SocketAddress address() const;
};

/// Returns the address in a sockaddr, or std::nullopt if its family is neither IPv4 nor IPv6.
std::optional<SocketAddress> socket_address_of(const sockaddr* native);

}  // namespace quillomar::base
