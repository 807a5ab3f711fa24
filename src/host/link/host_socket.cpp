#include "host/link/host_socket.h"

#include <array>

#include "base/end_process.h"

namespace quillomar::host {
namespace {

using base::IoError;
using base::IoErrorKind;
using protocol::Frame;

constexpr int kMaxUnknownFrames = 255;

HostTransportError io_failure(IoError error) { return {host_transport_error::Io{std::move(error)}}; }
HostTransportError protocol_failure(protocol::ProtocolError error) {
    return {host_transport_error::Client{{std::move(error)}}};
}

}  // namespace

Outcome<HostTransportError> HostSender::send_frame(const Frame& frame,
                                                   const base::SocketAddress& destination) {
    if (auto encoded = frame.encode_into(encoded_); !encoded) return fail(protocol_failure(encoded.error()));
    const ByteView packet = encoded_;
    TRY_DO(send_packets(std::span(&packet, 1), destination));
    return {};
}

std::expected<std::size_t, HostTransportError> HostSender::send_packets(
    std::span<const ByteView> packets, const base::SocketAddress& destination) {
    if (auto* outbox = std::get_if<TcpOutboxSender>(&path_)) {
        if (auto pushed = outbox->push(packets.front()); !pushed) {
            return fail(io_failure(IoError::custom(IoErrorKind::Other, pushed.error())));
        }
        *sent_bytes_ += packets.front().size();
        return 1;
    }
    auto sent = std::get<0>(path_)->send_some_to(packets, destination);
    if (!sent && for_session_ && sent.error().is_unreachable()) return packets.size();
    if (!sent) return fail(io_failure(sent.error()));
    for (const ByteView packet : packets.first(*sent)) *sent_bytes_ += packet.size();
    return *sent;
}

std::optional<std::uint64_t> HostSender::relay_backlog_bytes() const {
    const auto* outbox = std::get_if<TcpOutboxSender>(&path_);
    return outbox ? std::optional(outbox->queued_bytes()) : std::nullopt;
}

std::expected<HostSocket, HostTransportError> HostSocket::bind(const base::SocketAddress& address) {
    auto socket = base::UdpSocket::bind(address);
    if (!socket) return fail(io_failure(socket.error()));
    return HostSocket(std::make_shared<base::UdpSocket>(*std::move(socket)), nullptr);
}

HostSocket::HostSocket(const std::shared_ptr<base::UdpSocket>& socket, std::shared_ptr<RouterInbox> inbox)
    : sender_(socket, inbox != nullptr), inbox_(std::move(inbox)) {
    auto local = socket->local_address();
    if (!local) base::end_process("UDP socket has local addr post-bind: " + local.error().message());
    local_ = *local;
}

HostSocket::HostSocket(const base::SocketAddress& local, TcpOutboxSender outbox,
                       std::shared_ptr<RouterInbox> inbox)
    : sender_(std::move(outbox)), local_(local), inbox_(std::move(inbox)) {}

const std::shared_ptr<base::UdpSocket>& HostSocket::udp_socket() const {
    const auto* socket = std::get_if<std::shared_ptr<base::UdpSocket>>(&sender_.path_);
    if (!socket) base::end_process("TCP-relay-backed HostSocket has no UDP transport");
    return *socket;
}

std::expected<ReceivedFrame, HostTransportError> HostSocket::recv_frame(std::optional<Instant> deadline) {
    if (!inbox_) return recv_datagram(deadline);
    auto received = deadline ? inbox_->recv_until(*deadline) : inbox_->recv();
    if (received) return *std::move(received);
    return fail(io_failure(closed() ? IoError::fixed(IoErrorKind::BrokenPipe, "router channel closed")
                                    : IoError::fixed(IoErrorKind::WouldBlock, "router recv timeout")));
}

std::expected<ReceivedFrame, HostTransportError> HostSocket::recv_datagram(std::optional<Instant> deadline) {
    const base::UdpSocket& socket = *udp_socket();
    std::array<std::uint8_t, Frame::kMaxLen> buffer;
    for (int unknown = 0; unknown <= kMaxUnknownFrames; ++unknown) {
        if (unknown > 0 && deadline && base::monotonic_now() >= *deadline) {
            return fail(io_failure(IoError::fixed(IoErrorKind::WouldBlock,
                                                  "unknown-payload frames used up the receive budget")));
        }
        auto received = socket.receive_from(buffer, deadline);
        if (!received) return fail(io_failure(received.error()));
        const ByteView datagram = ByteView(buffer).first(received->size);
        if (datagram.size() < Frame::kHeaderLen) {
            return fail(HostTransportError{host_transport_error::PacketTruncated{datagram.size()}});
        }
        if (protocol::unknown_payload_type(datagram)) continue;
        auto frame = Frame::decode(datagram);
        if (!frame) return fail(protocol_failure(frame.error()));
        return ReceivedFrame{*std::move(frame), received->source};
    }
    return fail(
        io_failure(IoError::fixed(IoErrorKind::InvalidData, "too many unknown-payload frames from peer")));
}

bool is_poll_timeout(const HostTransportError& error) {
    const auto* io = std::get_if<host_transport_error::Io>(&error.error);
    return io && io->error.is_timeout();
}

}  // namespace quillomar::host
