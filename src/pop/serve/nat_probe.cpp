#include "pop/serve/nat_probe.h"

#include <fmt/format.h>

#include <algorithm>

#include "pop/serve/source_key_limiter.h"
#include "protocol/frame.h"

namespace quillomar::pop {
namespace {

constexpr std::uint16_t kBindingRequest = 0x0001;
constexpr std::uint16_t kBindingResponse = 0x0101;
constexpr std::uint32_t kMagicCookie = 0x2112A442;
constexpr std::uint16_t kXorMappedAddress = 0x0020;
constexpr std::size_t kStunHeaderLen = 20;
constexpr std::size_t kAttributeHeaderLen = 8;

void respond(const base::UdpSocket& socket, const std::stop_token& stop) {
    SourceKeyLimiter limiter(20, 40);
    Bytes buffer(protocol::Frame::kMaxLen);
    while (!stop.stop_requested()) {
        const auto received = socket.try_receive_from(buffer);
        const Instant now = base::monotonic_now();
        if (!received) {
            if (!received.error().is_timeout()) {
                fmt::print(stderr, "probe recv_from on {} stopped: {}\n", base::debug(socket.local_address()),
                           received.error().message());
                return;
            }
            if (!base::wait_for_input({socket.fd()}, now + 1s, stop).value_or(true)) limiter.forget_old(now);
            continue;
        }
        const auto datagram = ByteView(buffer).first(received->size);
        const base::SocketAddress& source = received->source;
        if (is_probe(datagram)) {
            if (limiter.allow(source.ip, kProbeKey, now)) (void)socket.send_to({&kProbeAnswer, 1}, source);
        } else if (const auto response = build_stun_binding_response(datagram, source)) {
            if (limiter.allow(source.ip, kStunKey, now)) (void)socket.send_to(*response, source);
        }
    }
}

}  // namespace

std::optional<Bytes> build_stun_binding_response(ByteView datagram, const base::SocketAddress& source) {
    if (datagram.size() < kStunHeaderLen || datagram.size() > protocol::Frame::kMaxLen) return std::nullopt;
    base::ByteReader in(datagram);
    const bool is_request = in.u16() == kBindingRequest;
    const std::size_t length = in.u16();
    const ByteView masked = in.take(16);  // the magic cookie and the transaction id
    if (!is_request || base::ByteReader(masked).u32() != kMagicCookie) return std::nullopt;
    if (length + kStunHeaderLen != datagram.size()) return std::nullopt;

    const base::IpAddress ip = source.ip.unmapped();
    Bytes address = to_bytes(ip.octets());
    if (datagram.size() < kStunHeaderLen + kAttributeHeaderLen + address.size()) return std::nullopt;
    std::transform(address.begin(), address.end(), masked.begin(), address.begin(), std::bit_xor());
    Bytes response;
    base::ByteWriter out(response);
    out.u16(kBindingResponse).u16(static_cast<std::uint16_t>(kAttributeHeaderLen + address.size()));
    out.bytes(masked).u16(kXorMappedAddress).u16(static_cast<std::uint16_t>(4 + address.size()));
    out.u8(0).u8(ip.is_v4() ? 1 : 2).u16(source.port ^ (kMagicCookie >> 16)).bytes(address);
    return response;
}

std::expected<base::Thread, base::IoError> start_probe_responder(base::UdpSocket socket) {
    return base::Thread::start(
        "quillomar-pop-probe",
        [socket = std::move(socket)](const std::stop_token& stop) { respond(socket, stop); });
}

}  // namespace quillomar::pop
