#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/bytes.h"

namespace quillomar::base {

/// An IPv4 or IPv6 address, such as `192.0.2.1` or `2001:db8::1`.
class IpAddress {
 public:
    static IpAddress v4(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) {
        return v4(std::array<std::uint8_t, 4>{a, b, c, d});
    }
    static IpAddress v4(const std::array<std::uint8_t, 4>& octets);
    static IpAddress v6(const std::array<std::uint8_t, 16>& octets);
    static std::optional<IpAddress> parse(std::string_view text);

    bool is_v4() const { return v4_; }
    bool is_v6() const { return !v4_; }
    /// Returns 4 or 16 bytes.
    ByteView octets() const { return {octets_.data(), v4_ ? 4u : 16u}; }

    /// Returns the IPv4 address in an IPv4-mapped IPv6 address, and any other address unchanged.
    IpAddress unmapped() const;
    /// Returns the network of a single subscriber, for limits per subscriber: the /64 of an IPv6 address, or
    /// the IPv4 address itself.
    IpAddress subscriber() const;

    bool is_unspecified() const;
    bool is_loopback() const;
    bool is_multicast() const;

    std::string text() const;
    std::string debug_form() const { return text(); }
    auto operator<=>(const IpAddress&) const = default;

 private:
    bool v4_ = true;
    std::array<std::uint8_t, 16> octets_{};
};

/// An address with a port, such as `192.0.2.1:21230`, `[2001:db8::1]:21230` or `[fe80::1%2]:21230`.
struct SocketAddress {
    IpAddress ip = IpAddress::v4(0, 0, 0, 0);
    std::uint16_t port = 0;
    /// The network interface of a link-local IPv6 address, otherwise 0.
    std::uint32_t scope = 0;

    static std::optional<SocketAddress> parse(std::string_view text);
    std::string text() const;
    std::string debug_form() const { return text(); }
    auto operator<=>(const SocketAddress&) const = default;
};

}  // namespace quillomar::base

template <>
struct std::hash<quillomar::base::IpAddress> {
    std::size_t operator()(const quillomar::base::IpAddress& ip) const noexcept {
        return std::hash<std::string_view>()(quillomar::text_of(ip.octets()));
    }
};
template <>
struct std::hash<quillomar::base::SocketAddress> {
    std::size_t operator()(const quillomar::base::SocketAddress& address) const noexcept {
        return std::hash<quillomar::base::IpAddress>()(address.ip) * 31 + address.port;
    }
};
