#include "protocol/relay/stun_binding.h"

#include <algorithm>
#include <functional>

#include "protocol/frame.h"

namespace quillomar::protocol {
namespace {

constexpr std::uint16_t kBindingRequest = 0x0001;
constexpr std::uint16_t kBindingResponse = 0x0101;
constexpr std::uint32_t kMagicCookie = 0x2112A442;
constexpr std::uint16_t kXorMappedAddress = 0x0020;
constexpr std::uint16_t kPadding = 0x0026;
constexpr std::size_t kPaddingLen = 32;
constexpr std::size_t kAttributeHeaderLen = 8;  // includes the bytes before the address

/// The magic cookie and the transaction id. The address is XORed with them.
using Mask = std::array<std::uint8_t, 16>;

struct Message {
    std::uint16_t type;
    Mask mask;
    ByteView attributes;
};
std::optional<Message> read_message(ByteView datagram) {
    base::ByteReader in(datagram);
    const std::uint16_t type = in.u16();
    const std::size_t length = in.u16();
    const Mask mask = in.array<16>();
    if (!in.ok() || length != in.remaining() || base::ByteReader(mask).u32() != kMagicCookie)
        return std::nullopt;
    return Message{type, mask, in.rest()};
}

template <std::size_t N>
std::array<std::uint8_t, N> masked(ByteView address, const Mask& mask) {
    std::array<std::uint8_t, N> result{};
    std::transform(address.begin(), address.end(), mask.begin(), result.begin(), std::bit_xor());
    return result;
}

std::optional<base::SocketAddress> read_address(ByteView value, const Mask& mask) {
    base::ByteReader in(value);
    const std::uint8_t reserved = in.u8(), family = in.u8();
    const std::uint16_t port = in.u16() ^ (kMagicCookie >> 16);
    const ByteView address = in.rest();
    if (reserved != 0) return std::nullopt;
    if (family == 1 && address.size() == 4) return {{base::IpAddress::v4(masked<4>(address, mask)), port}};
    if (family == 2 && address.size() == 16) return {{base::IpAddress::v6(masked<16>(address, mask)), port}};
    return std::nullopt;
}

}  // namespace

Bytes build_stun_binding_request(const StunTransaction& transaction) {
    Bytes request;
    base::ByteWriter out(request);
    out.u16(kBindingRequest).u16(4 + kPaddingLen).u32(kMagicCookie).bytes(transaction);
    out.u16(kPadding).u16(kPaddingLen).bytes(Bytes(kPaddingLen));
    return request;
}

std::optional<Bytes> build_stun_binding_response(ByteView datagram, const base::SocketAddress& source) {
    const auto request = read_message(datagram);
    if (!request || request->type != kBindingRequest || datagram.size() > Frame::kMaxLen) return std::nullopt;
    const base::IpAddress ip = source.ip.unmapped();
    const ByteView address = ip.octets();
    if (request->attributes.size() < kAttributeHeaderLen + address.size()) return std::nullopt;
    Bytes response;
    base::ByteWriter out(response);
    out.u16(kBindingResponse).u16(static_cast<std::uint16_t>(kAttributeHeaderLen + address.size()));
    out.bytes(request->mask).u16(kXorMappedAddress).u16(static_cast<std::uint16_t>(4 + address.size()));
    out.u8(0).u8(ip.is_v4() ? 1 : 2).u16(source.port ^ (kMagicCookie >> 16));
    out.bytes(ByteView(masked<16>(address, request->mask)).first(address.size()));
    return response;
}

std::optional<StunBindingResponse> parse_stun_binding_response(ByteView datagram) {
    const auto response = read_message(datagram);
    if (!response || response->type != kBindingResponse) return std::nullopt;
    for (base::ByteReader in(response->attributes); in.remaining() > 0;) {
        const std::uint16_t type = in.u16();
        const std::size_t length = in.u16();
        const ByteView value = in.take(length);
        if (!in.ok()) return std::nullopt;
        if (type != kXorMappedAddress) {
            in.take(std::min((4 - length % 4) % 4, in.remaining()));
            continue;
        }
        const auto mapped = read_address(value, response->mask);
        if (!mapped) return std::nullopt;
        StunBindingResponse result{{}, *mapped};
        std::copy(response->mask.begin() + 4, response->mask.end(), result.transaction.begin());
        return result;
    }
    return std::nullopt;
}

}  // namespace quillomar::protocol
