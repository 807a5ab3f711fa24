#include "base/native_address.h"

#include <netinet/in.h>

#include <algorithm>
#include <cstring>

namespace quillomar::base {

NativeAddress::NativeAddress(const SocketAddress& address, bool for_v6_socket) {
    if (address.ip.is_v4() && !for_v6_socket) {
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
        std::uint8_t* const octets = in.sin6_addr.s6_addr;
        if (address.ip.is_v4()) octets[10] = octets[11] = 0xFF;
        std::ranges::copy(address.ip.octets(), octets + sizeof in.sin6_addr - address.ip.octets().size());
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
        return SocketAddress{IpAddress::v6(octets).unmapped(), ntohs(in.sin6_port), in.sin6_scope_id};
    }
    return std::nullopt;
}

}  // namespace quillomar::base
