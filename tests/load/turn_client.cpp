#include "turn_client.h"

#include <fmt/format.h>

namespace quillomar::load {
namespace {

constexpr std::uint32_t kMagicCookie = 0x2112A442;
constexpr std::uint16_t kAllocate = 0x0003, kChannelBind = 0x0009, kSuccess = 0x0100;
constexpr std::uint16_t kRequestedTransport = 0x0019, kChannelNumber = 0x000C, kXorPeerAddress = 0x0012;
constexpr std::uint16_t kChannel = 0x4000;
constexpr std::uint8_t kUdp = 17;

Outcome<std::string> ask(const base::UdpSocket& client, const base::SocketAddress& server,
                         std::uint16_t method, const Bytes& attributes) {
    Bytes request;
    base::ByteWriter(request)
        .u16(method)
        .u16(static_cast<std::uint16_t>(attributes.size()))
        .u32(kMagicCookie)
        .u64(0)
        .u32(method)
        .bytes(attributes);
    Bytes answer(2000);
    if (!client.send_to(request, server)) return fail(std::string("the TURN server can't be reached"));
    const auto received = client.receive_from(answer, base::monotonic_now() + 2s);
    if (!received) return fail(std::string("the TURN server doesn't answer"));
    const std::uint16_t type = base::ByteReader(answer).u16();
    if (type != (method | kSuccess))
        return fail(fmt::format("the TURN server refused the request: {:#06x}", type));
    return {};
}

}  // namespace

std::expected<Bytes, std::string> open_turn_channel(const base::UdpSocket& client,
                                                    const base::SocketAddress& server,
                                                    const base::SocketAddress& peer,
                                                    std::size_t datagram_size) {
    Bytes transport;
    base::ByteWriter(transport).u16(kRequestedTransport).u16(4).u8(kUdp).u8(0).u16(0);
    TRY_DO(ask(client, server, kAllocate, transport));

    Bytes bind;
    base::ByteWriter out(bind);
    out.u16(kChannelNumber).u16(4).u16(kChannel).u16(0);
    out.u16(kXorPeerAddress).u16(8).u8(0).u8(1).u16(peer.port ^ (kMagicCookie >> 16));
    out.u32(base::ByteReader(peer.ip.octets()).u32() ^ kMagicCookie);
    TRY_DO(ask(client, server, kChannelBind, bind));

    Bytes datagram;
    base::ByteWriter(datagram).u16(kChannel).u16(static_cast<std::uint16_t>(datagram_size - 4));
    datagram.resize(datagram_size);
    return datagram;
}

}  // namespace quillomar::load
