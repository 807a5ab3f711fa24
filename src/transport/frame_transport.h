#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <variant>

#include "base/tcp_stream.h"
#include "base/udp_socket.h"
#include "protocol/frame.h"
#include "transport/connect_error.h"

namespace quillomar::transport {

/// A frame of a kind that is not known here.
struct UnknownType {
    std::uint16_t code;
    DEBUG_PAYLOAD(UnknownType, code)
};
/// A datagram that anyone may have sent: from another address, or not a frame.
struct Stray {
    DEBUG_NAME(Stray)
};
using DrainedFrame = std::variant<protocol::Frame, UnknownType, Stray>;

/// Sends a controller's frames to its host. Only one thread at a time sends on a connection.
class FrameSender {
 public:
    virtual ~FrameSender() = default;
    virtual Outcome<ConnectError> send_frame(const protocol::Frame& frame) = 0;
};

/// A controller's connection to its host, directly or by way of a relay. One thread at a time uses it; a
/// cloned sender may be on another.
class FrameTransport : public FrameSender {
 public:
    /// For a running session: a frame that finds no network is lost like any other. Keeps the connection open
    /// as long as it lives.
    virtual std::unique_ptr<FrameSender> clone_sender() const = 0;

    /// Receives into a frame whose buffers are used again; false when nothing of use came in time.
    virtual std::expected<bool, ConnectError> recv_frame_with_timeout(protocol::Frame& frame,
                                                                      Duration timeout) = 0;

    /// Readable when a frame may have come, for a loop that waits for other things too. Wait only after
    /// recv_frame_with_timeout() gave false; -1 when there is nothing to wait for.
    virtual int input_fd() const { return -1; }

    /// Ends a stream, so that nobody goes on waiting for it in a call. Datagrams never make anyone wait.
    virtual void shut_down() {}

    /// For the handshake, which counts what it can't use. Fails with a time-out when nothing comes until
    /// then.
    virtual std::expected<DrainedFrame, ConnectError> recv_frame_for_handshake_drain(Instant deadline) = 0;
};

/// Datagrams to and from one address, on a socket that others may use too. Cheap to make for a single frame.
class UdpFrameTransport : public FrameTransport {
 public:
    UdpFrameTransport(std::shared_ptr<base::UdpSocket> socket, const base::SocketAddress& peer)
        : socket_(std::move(socket)), peer_(peer) {}

    Outcome<ConnectError> send_frame(const protocol::Frame& frame) override;
    std::unique_ptr<FrameSender> clone_sender() const override;
    std::expected<bool, ConnectError> recv_frame_with_timeout(protocol::Frame& frame,
                                                              Duration timeout) override;
    int input_fd() const override { return socket_->fd(); }
    std::expected<DrainedFrame, ConnectError> recv_frame_for_handshake_drain(Instant deadline) override;

 private:
    std::shared_ptr<base::UdpSocket> socket_;
    base::SocketAddress peer_;
    Bytes encoded_;
    std::optional<base::DatagramBatch> arrived_;  ///< made for the first frame of a running session
    std::size_t next_arrived_ = 0;
};

/// A frame as it stands on a TCP stream: its length in four bytes, then the frame. `out` is used again.
Outcome<protocol::ProtocolError> encode_for_stream(const protocol::Frame& frame, Bytes& out);

/// The stream to a relay. A frame that has come in part when the time is up is completed by later calls.
class TcpFrameTransport : public FrameTransport {
 public:
    /// `send_timeout`: how long sending a frame may take; nothing means for ever.
    explicit TcpFrameTransport(std::shared_ptr<base::TcpStream> stream,
                               std::optional<Duration> send_timeout = std::nullopt)
        : stream_(std::move(stream)), send_timeout_(send_timeout) {}

    Outcome<ConnectError> send_frame(const protocol::Frame& frame) override;
    std::unique_ptr<FrameSender> clone_sender() const override;
    std::expected<bool, ConnectError> recv_frame_with_timeout(protocol::Frame& frame,
                                                              Duration timeout) override;
    int input_fd() const override { return stream_->fd(); }
    void shut_down() override { stream_->shut_down(); }
    std::expected<DrainedFrame, ConnectError> recv_frame_for_handshake_drain(Instant deadline) override;

 private:
    static constexpr std::size_t kPrefix = 4;

    /// The next frame's bytes, which stay until the next call.
    std::expected<ByteView, ConnectError> read_next_frame_bytes(std::optional<Instant> deadline);

    std::shared_ptr<base::TcpStream> stream_;
    std::optional<Duration> send_timeout_;
    std::array<std::uint8_t, kPrefix + protocol::Frame::kMaxLen> incoming_;
    std::size_t received_ = 0;
    Bytes encoded_;
};

}  // namespace quillomar::transport
