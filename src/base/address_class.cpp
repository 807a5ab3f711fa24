#include "base/address_class.h"

#include <algorithm>

namespace quillomar::base {
namespace {

struct Range {
    std::array<std::uint8_t, 4> start;
    unsigned bits;
};

bool within(ByteView octets, const Range& range) {
    for (unsigned i = 0; i * 8 < range.bits; ++i) {
        unsigned kept = std::min(8u, range.bits - i * 8);
        if ((octets[i] ^ range.start[i]) >> (8 - kept)) return false;
    }
    return true;
}

template <std::size_t N>
bool within_any(ByteView octets, const Range (&ranges)[N]) {
    return std::any_of(std::begin(ranges), std::end(ranges),
                       [&](const Range& range) { return within(octets, range); });
}

constexpr Range kLanV4[] = {{{10}, 8}, {{100, 64}, 10}, {{172, 16}, 12}, {{192, 168}, 16}};
constexpr Range kSpecialV4[] = {{{127}, 8},          {{169, 254}, 16}, {{192, 0, 0}, 24},
                                {{192, 0, 2}, 24},   {{198, 18}, 15},  {{198, 51, 100}, 24},
                                {{203, 0, 113}, 24}, {{224}, 4},       {{240}, 4}};
constexpr Range kLanV6[] = {{{0xFC}, 7}};
constexpr Range kSpecialV6[] = {
    {{0x20, 0x02}, 16}, {{0xFE, 0x80}, 10}, {{0xFF}, 8}, {{0x20, 0x01, 0x0D, 0xB8}, 32}};

}  // namespace

bool is_private_lan_ip(const IpAddress& ip) {
    IpAddress plain = ip.unmapped();
    return plain.is_v4() ? within_any(plain.octets(), kLanV4) : within_any(plain.octets(), kLanV6);
}

bool is_public_ip(const IpAddress& ip) {
    IpAddress plain = ip.unmapped();
    if (plain.is_unspecified() || plain.is_loopback() || is_private_lan_ip(plain)) return false;
    return plain.is_v4() ? !within_any(plain.octets(), kSpecialV4) : !within_any(plain.octets(), kSpecialV6);
}

}  // namespace quillomar::base
