#include "pop/server/nat_probe.h"

#include <fmt/format.h>

#include "pop/server/source_key_limiter.h"
#include "protocol/frame.h"
#include "protocol/relay/relay_probe.h"
#include "protocol/relay/stun_binding.h"

namespace quillomar::pop {
namespace {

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
            (void)base::wait_for_input({socket.fd()}, std::nullopt, stop);
            continue;
        }
        const auto datagram = ByteView(buffer).first(received->size);
        const base::SocketAddress& source = received->source;
        if (protocol::is_relay_probe(datagram)) {
            if (limiter.allow(source.ip, kProbeKey, now))
                (void)socket.send_to({&protocol::kRelayProbeAnswer, 1}, source);
        } else if (const auto response = protocol::build_stun_binding_response(datagram, source)) {
            if (limiter.allow(source.ip, kStunKey, now)) (void)socket.send_to(*response, source);
        }
    }
}

}  // namespace

std::expected<base::Thread, base::IoError> start_probe_responder(base::UdpSocket socket) {
    return base::Thread::start(
        "quillomar-pop-probe",
        [socket = std::move(socket)](const std::stop_token& stop) { respond(socket, stop); });
}

}  // namespace quillomar::pop
