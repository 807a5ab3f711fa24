#include "transport/frame_transport.h"

#include <poll.h>

namespace quillomar::transport {
namespace {

using base::IoError;
using base::IoErrorKind;
using connect_error::Io;
using connect_error::Protocol;
using protocol::Frame;

/// Maximum number of irrelevant frames per receive call, so that a flood of them can't block the caller.
constexpr int kMaxFramesAtOnce = 256;

DrainedFrame drained(ByteView bytes) {
    if (auto code = protocol::unknown_payload_type(bytes)) return UnknownType{*code};
    if (auto frame = Frame::decode(bytes)) return *std::move(frame);
    return Stray{};
}

std::optional<SourceAddresses> source_addresses_of(const base::Socket& socket,
                                                   const base::SocketAddress& peer) {
    const auto preferred = base::outbound_ip(peer);
    const auto current = socket.local_address();
    if (!preferred || !current) return std::nullopt;
    const bool current_exists = base::UdpSocket::bind({current->ip, 0, current->scope}).has_value();
    return SourceAddresses{*preferred, current_exists};
}

class UdpSessionSender : public UdpFrameTransport {
 public:
    using UdpFrameTransport::UdpFrameTransport;

    Outcome<ConnectError> send_frame(const Frame& frame) override {
        auto sent = UdpFrameTransport::send_frame(frame);
        const bool is_lost = !sent && std::holds_alternative<Io>(sent.error());
        return is_lost ? Outcome<ConnectError>() : sent;
    }
};

}  // namespace

Outcome<ConnectError> UdpFrameTransport::send_frame(const Frame& frame) {
    if (!frame.encode_into(encoded_)) return fail(Protocol{"frame encode failed"});
    if (auto sent = socket_->send_to(encoded_, peer_); !sent) return fail(Io{sent.error()});
    return {};
}

std::unique_ptr<FrameSender> UdpFrameTransport::clone_sender() const {
    return std::make_unique<UdpSessionSender>(socket_, peer_);
}

std::expected<bool, ConnectError> UdpFrameTransport::recv_frame_with_timeout(Frame& frame, Duration timeout) {
    if (timeout <= Duration::zero()) return false;
    const auto deadline = base::deadline_after(timeout);
    if (!arrived_) arrived_.emplace();
    // Processes the whole batch, because input_fd() doesn't report frames that are already in it.
    for (int i = 0; i < kMaxFramesAtOnce || next_arrived_ < arrived_->size(); ++i) {
        while (next_arrived_ == arrived_->size()) {
            next_arrived_ = 0;
            // An error only means that the peer hasn't received a datagram. Anyone can forge such a report.
            if (!socket_->try_receive(*arrived_)) return false;
            if (arrived_->size() > 0) break;
            auto ready = base::wait_until_ready(socket_->fd(), POLLIN, deadline);
            if (!ready) return fail(Io{ready.error()});
            if (!*ready) return false;
        }
        const std::size_t index = next_arrived_++;
        // Anyone can send other datagrams, even with the peer's address, so they must not end the session.
        if (arrived_->source(index) == peer_ && Frame::decode_into(frame, arrived_->bytes(index)))
            return true;
    }
    return false;
}

std::optional<SourceAddresses> UdpFrameTransport::source_addresses() const {
    return source_addresses_of(*socket_, peer_);
}

std::expected<DrainedFrame, ConnectError> UdpFrameTransport::recv_frame_for_handshake_drain(
    Instant deadline) {
    std::array<std::uint8_t, Frame::kMaxLen> buffer;
    auto received = socket_->receive_from(buffer, deadline);
    if (!received) return fail(Io{received.error()});
    if (received->source != peer_) return Stray{};
    return drained(ByteView(buffer).first(received->size));
}

Outcome<protocol::ProtocolError> encode_for_stream(const Frame& frame, Bytes& out) {
    TRY_DO(frame.encode_into(out));
    const auto length = static_cast<std::uint32_t>(out.size());
    out.insert(out.begin(), sizeof length, 0);
    base::put_big_endian(out.data(), length);
    return {};
}

Outcome<ConnectError> TcpFrameTransport::send_frame(const Frame& frame) {
    if (!encode_for_stream(frame, encoded_)) return fail(Protocol{"frame encode failed"});
    if (auto sent = stream_->write_all(encoded_, base::deadline_after(send_timeout_)); !sent)
        return fail(Io{sent.error()});
    return {};
}

std::unique_ptr<FrameSender> TcpFrameTransport::clone_sender() const {
    return std::make_unique<TcpFrameTransport>(stream_, send_timeout_);
}

std::optional<SourceAddresses> TcpFrameTransport::source_addresses() const {
    const auto peer = stream_->peer_address();
    return peer ? source_addresses_of(*stream_, *peer) : std::nullopt;
}

std::expected<ByteView, ConnectError> TcpFrameTransport::read_next_frame_bytes(
    std::optional<Instant> deadline) {
    while (true) {
        std::size_t needed = kPrefix;
        if (received_ >= kPrefix) {
            const std::size_t length = base::ByteReader(incoming_).u32();
            if (length > Frame::kMaxLen) return fail(Protocol{"tcp frame too large"});
            needed += length;
            if (received_ == needed) {
                received_ = 0;
                return ByteView(incoming_).subspan(kPrefix, length);
            }
        }
        auto count = stream_->read(std::span(incoming_).subspan(received_, needed - received_), deadline);
        if (!count) return fail(Io{count.error()});
        if (*count == 0) {
            return fail(
                Io{IoError::fixed(IoErrorKind::UnexpectedEof,
                                  received_ == 0 ? "tcp stream closed" : "tcp stream closed mid-frame")});
        }
        received_ += *count;
    }
}

std::expected<bool, ConnectError> TcpFrameTransport::recv_frame_with_timeout(Frame& frame, Duration timeout) {
    if (timeout <= Duration::zero()) return false;
    const auto deadline = base::deadline_after(timeout);
    for (int i = 0; i < kMaxFramesAtOnce; ++i) {
        auto bytes = read_next_frame_bytes(deadline);
        if (!bytes && is_timeout(bytes.error())) return false;
        if (!bytes) return fail(std::move(bytes).error());
        if (protocol::unknown_payload_type(*bytes)) continue;
        if (!Frame::decode_into(frame, *bytes)) return fail(Protocol{"frame decode failed"});
        return true;
    }
    return fail(Protocol{"too many unknown-payload frames from peer"});
}

std::expected<DrainedFrame, ConnectError> TcpFrameTransport::recv_frame_for_handshake_drain(
    Instant deadline) {
    TRY(ByteView bytes, read_next_frame_bytes(deadline));
    DrainedFrame frame = drained(bytes);
    if (std::holds_alternative<Stray>(frame)) return fail(Protocol{"frame decode failed"});
    return frame;
}

}  // namespace quillomar::transport
