#include "base/socket_address.h"

#include <arpa/inet.h>

#include <algorithm>
#include <charconv>

namespace quillomar::base {
namespace {

template <typename Number>
std::optional<Number> parse_number(std::string_view text) {
    Number number = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (text.empty() || error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return number;
}

}  // namespace

IpAddress IpAddress::v4(const std::array<std::uint8_t, 4>& octets) {
    IpAddress ip;
    std::copy(octets.begin(), octets.end(), ip.octets_.begin());
    return ip;
}

IpAddress IpAddress::v6(const std::array<std::uint8_t, 16>& octets) {
    IpAddress ip;
    ip.v4_ = false;
    ip.octets_ = octets;
    return ip;
}

std::optional<IpAddress> IpAddress::parse(std::string_view text) {
    std::string terminated(text);
    if (terminated.find('\0') != std::string::npos) return std::nullopt;
    if (std::array<std::uint8_t, 4> octets; inet_pton(AF_INET, terminated.c_str(), octets.data()) == 1) {
        return v4(octets);
    }
    if (std::array<std::uint8_t, 16> octets; inet_pton(AF_INET6, terminated.c_str(), octets.data()) == 1) {
        return v6(octets);
    }
    return std::nullopt;
}

IpAddress IpAddress::unmapped() const {
    static constexpr std::array<std::uint8_t, 12> kMapped = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};
    if (v4_ || !std::equal(kMapped.begin(), kMapped.end(), octets_.begin())) return *this;
    return v4(octets_[12], octets_[13], octets_[14], octets_[15]);
}

IpAddress IpAddress::subscriber() const {
    IpAddress ip = unmapped();
    if (ip.is_v6()) std::fill(ip.octets_.begin() + 8, ip.octets_.end(), std::uint8_t{0});
    return ip;
}

bool IpAddress::is_unspecified() const {
    return std::ranges::all_of(octets(), [](std::uint8_t octet) { return octet == 0; });
}

bool IpAddress::is_loopback() const {
    if (v4_) return octets_[0] == 127;
    return octets_[15] == 1 &&
           std::all_of(octets_.begin(), octets_.end() - 1, [](auto octet) { return octet == 0; });
}

bool IpAddress::is_multicast() const { return v4_ ? (octets_[0] & 0xF0) == 0xE0 : octets_[0] == 0xFF; }

std::string IpAddress::text() const {
    char buffer[INET6_ADDRSTRLEN];
    return inet_ntop(v4_ ? AF_INET : AF_INET6, octets_.data(), buffer, sizeof buffer);
}

std::optional<SocketAddress> SocketAddress::parse(std::string_view text) {
    std::size_t colon = text.rfind(':');
    if (colon == std::string_view::npos) return std::nullopt;
    std::string_view host = text.substr(0, colon);
    bool bracketed = host.starts_with('[') && host.ends_with(']');
    if (bracketed) host = host.substr(1, host.size() - 2);
    std::uint32_t scope = 0;
    if (std::size_t percent = host.find('%'); bracketed && percent != std::string_view::npos) {
        auto parsed = parse_number<std::uint32_t>(host.substr(percent + 1));
        if (!parsed) return std::nullopt;
        scope = *parsed;
        host = host.substr(0, percent);
    }
    auto ip = IpAddress::parse(host);
    auto port = parse_number<std::uint16_t>(text.substr(colon + 1));
    if (!ip || !port || ip->is_v6() != bracketed) return std::nullopt;
    return SocketAddress{*ip, *port, scope};
}

std::string SocketAddress::text() const {
    if (ip.is_v4()) return ip.text() + ":" + std::to_string(port);
    std::string zone = scope == 0 ? "" : "%" + std::to_string(scope);
    return "[" + ip.text() + zone + "]:" + std::to_string(port);
}

}  // namespace quillomar::base
