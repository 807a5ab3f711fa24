#include "base/native_address.h"

#include <netinet/in.h>

#include <cstring>

namespace quillomar::base {

NativeAddress::NativeAddress(const SocketAddress& address) {
    if (address.ip.is_v4()) {
        sockaddr_in in{};
        in.sin_family = AF_INET;
        in.sin_port = htons(address.port);
        std::memcpy(&in.sin_addr, address.ip.octets().data(), sizeof in.sin_addr);
        std::memcpy(&storage, &in, sizeof in);
        length = sizeof in;
    } else {
        sockaddr_in6 in{};
        in.sin6_family = AF_INET6;
        in.sin6_port = htons(address.port);
        in.sin6_scope_id = address.scope;
        std::memcpy(&in.sin6_addr, address.ip.octets().data(), sizeof in.sin6_addr);
        std::memcpy(&storage, &in, sizeof in);
        length = sizeof in;
    }
}

SocketAddress NativeAddress::address() const { return socket_address_of(get()).value_or(SocketAddress{}); }

std::optional<SocketAddress> socket_address_of(const sockaddr* native) {
    if (native != nullptr && native->sa_family == AF_INET) {
        sockaddr_in in;
        std::memcpy(&in, native, sizeof in);
        std::array<std::uint8_t, 4> octets;
        std::memcpy(octets.data(), &in.sin_addr, octets.size());
        return SocketAddress{IpAddress::v4(octets), ntohs(in.sin_port)};
    }
    if (native != nullptr && native->sa_family == AF_INET6) {
        sockaddr_in6 in;
        std::memcpy(&in, native, sizeof in);
        std::array<std::uint8_t, 16> octets;
        std::memcpy(octets.data(), &in.sin6_addr, octets.size());
        // An IPv6 socket receives datagrams of IPv4 senders from `::ffff:192.0.2.1`.
        return SocketAddress{IpAddress::v6(octets).unmapped(), ntohs(in.sin6_port), in.sin6_scope_id};
    }
    return std::nullopt;
}

}  // namespace quillomar::base
