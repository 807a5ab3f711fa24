#include "host/link/host_socket.h"

#include <array>

#include "base/end_process.h"

namespace quillomar::host {
namespace {

using base::IoError;
using base::IoErrorKind;
using protocol::Frame;

constexpr int kMostUnknownFrames = 255;
constexpr std::string_view kRouterClosed = "router channel closed";

HostCoreError io_failure(IoError error) {
    return host_core_error::Transport{host_transport_error::Io{std::move(error)}};
}

HostCoreError protocol_failure(protocol::ProtocolError error) {
    return host_core_error::Transport{
        host_transport_error::Client{transport_client_error::Protocol{std::move(error)}}};
}

const IoError* io_error_in(const HostCoreError& error) {
    const auto* transport = std::get_if<host_core_error::Transport>(&error);
    const auto* io = transport ? std::get_if<host_transport_error::Io>(&transport->error) : nullptr;
    return io ? &io->error : nullptr;
}

}  // namespace

Outcome<HostCoreError> HostSender::send_frame(const Frame& frame, const base::SocketAddress& destination) {
    if (auto* outbox = std::get_if<TcpOutboxSender>(&road_)) {
        if (auto pushed = outbox->push(frame); !pushed) {
            return fail(io_failure(IoError::custom(IoErrorKind::Other, pushed.error())));
        }
        return {};
    }
    if (auto encoded = frame.encode_into(encoded_); !encoded) return fail(protocol_failure(encoded.error()));
    auto sent = std::get<0>(road_)->send_to(encoded_, destination);
    if (!sent) return fail(io_failure(sent.error()));
    return {};
}

std::expected<std::size_t, HostCoreError> HostSender::send_packets(std::span<const ByteView> packets,
                                                                   const base::SocketAddress& destination) {
    if (std::holds_alternative<TcpOutboxSender>(road_)) {
        auto frame = Frame::decode(packets.front());
        if (!frame) return fail(protocol_failure(frame.error()));
        TRY_DO(send_frame(*frame, destination));
        return 1;
    }
    auto sent = std::get<0>(road_)->send_some_to(packets, destination);
    if (!sent) return fail(io_failure(sent.error()));
    return *sent;
}

std::optional<std::uint64_t> HostSender::relay_backlog_bytes() const {
    const auto* outbox = std::get_if<TcpOutboxSender>(&road_);
    return outbox ? std::optional(outbox->queued_bytes()) : std::nullopt;
}

std::expected<HostSocket, HostCoreError> HostSocket::bind(const base::SocketAddress& address) {
    auto socket = base::UdpSocket::bind(address);
    if (!socket) return fail(io_failure(socket.error()));
    return HostSocket(std::make_shared<base::UdpSocket>(*std::move(socket)), nullptr);
}

HostSocket::HostSocket(const std::shared_ptr<base::UdpSocket>& socket, std::shared_ptr<RouterInbox> inbox)
    : sender_(socket), inbox_(std::move(inbox)) {
    auto local = socket->local_address();
    if (!local) base::end_process("UDP socket has local addr post-bind: " + local.error().message());
    local_ = *local;
}

HostSocket::HostSocket(const base::SocketAddress& local, TcpOutboxSender outbox,
                       std::shared_ptr<RouterInbox> inbox)
    : sender_(std::move(outbox)), local_(local), inbox_(std::move(inbox)) {}

const std::shared_ptr<base::UdpSocket>& HostSocket::udp_socket() const {
    const auto* socket = std::get_if<std::shared_ptr<base::UdpSocket>>(&sender_.road_);
    if (!socket) base::end_process("TCP-relay-backed HostSocket has no UDP transport");
    return *socket;
}

std::expected<ReceivedFrame, HostCoreError> HostSocket::recv_frame() {
    if (!inbox_) return recv_datagram();
    const auto deadline = inbox_timeout_.deadline();
    auto received = deadline ? inbox_->recv_until(*deadline) : inbox_->recv();
    if (received) return *std::move(received);
    if (inbox_->finished()) return fail(io_failure(IoError::fixed(IoErrorKind::BrokenPipe, kRouterClosed)));
    return fail(io_failure(IoError::fixed(IoErrorKind::WouldBlock, "router recv timeout")));
}

std::expected<ReceivedFrame, HostCoreError> HostSocket::try_recv_frame() {
    if (!inbox_) return recv_datagram();
    if (auto received = inbox_->try_recv()) return *std::move(received);
    if (inbox_->finished()) return fail(io_failure(IoError::fixed(IoErrorKind::BrokenPipe, kRouterClosed)));
    return fail(io_failure(IoError::fixed(IoErrorKind::WouldBlock, "no frame waiting")));
}

std::expected<ReceivedFrame, HostCoreError> HostSocket::recv_datagram() {
    const base::UdpSocket& socket = *udp_socket();
    const auto deadline = base::deadline_after(socket.read_timeout());
    std::array<std::uint8_t, Frame::kMaxLen> buffer;
    for (int unknown = 0; unknown <= kMostUnknownFrames; ++unknown) {
        if (unknown > 0 && deadline && base::monotonic_now() >= *deadline) {
            return fail(io_failure(IoError::fixed(IoErrorKind::WouldBlock,
                                                  "unknown-payload frames used up the receive budget")));
        }
        auto received = socket.receive_from(buffer, deadline);
        if (!received) return fail(io_failure(received.error()));
        const ByteView datagram = ByteView(buffer).first(received->size);
        if (datagram.size() < Frame::kHeaderLen) {
            return fail(host_core_error::Transport{host_transport_error::PacketTruncated{datagram.size()}});
        }
        if (protocol::unknown_payload_type(datagram)) continue;
        auto frame = Frame::decode(datagram);
        if (!frame) return fail(protocol_failure(frame.error()));
        return ReceivedFrame{*std::move(frame), received->source};
    }
    return fail(
        io_failure(IoError::fixed(IoErrorKind::InvalidData, "too many unknown-payload frames from peer")));
}

Outcome<HostCoreError> HostSocket::set_read_timeout(std::optional<Duration> timeout) {
    if (inbox_) {
        inbox_timeout_.set(timeout);
        return {};
    }
    if (auto set = udp_socket()->set_read_timeout(timeout); !set) return fail(io_failure(set.error()));
    return {};
}

bool is_poll_timeout(const HostCoreError& error) {
    const IoError* io = io_error_in(error);
    return io && io->is_timeout();
}

bool is_router_closed(const HostCoreError& error) {
    const IoError* io = io_error_in(error);
    return io && io->message() == kRouterClosed;
}

}  // namespace quillomar::host
