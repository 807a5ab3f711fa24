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

/// A frame with an unknown payload type.
struct UnknownType {
    std::uint16_t code;
    DEBUG_PAYLOAD(UnknownType, code)
};
/// A datagram from another address, or one that isn't a frame. Anyone can send these.
struct Stray {
    DEBUG_NAME(Stray)
};
using DrainedFrame = std::variant<protocol::Frame, UnknownType, Stray>;

/// The addresses from which this computer can send to the peer of a connection.
struct SourceAddresses {
    base::IpAddress preferred;  ///< used for new connections
    bool current_exists;        ///< false if this computer has lost the address of the connection
    bool operator==(const SourceAddresses&) const = default;
};

/// Sends a controller's frames to its host. Not thread-safe.
class FrameSender {
 public:
    virtual ~FrameSender() = default;
    virtual Outcome<ConnectError> send_frame(const protocol::Frame& frame) = 0;
};

/// A controller's connection to its host, directly or through a relay. Not thread-safe, but another thread
/// may use a cloned sender.
class FrameTransport : public FrameSender {
 public:
    /// Returns a sender for a running session, which treats a frame as lost if there is no network. Keeps the
    /// connection open as long as it exists.
    virtual std::unique_ptr<FrameSender> clone_sender() const = 0;

    /// Receives into `frame` and reuses its buffers. Returns false if no relevant frame arrives before the
    /// timeout.
    virtual std::expected<bool, ConnectError> recv_frame_with_timeout(protocol::Frame& frame,
                                                                      Duration timeout) = 0;

    /// Returns a descriptor that becomes readable when a frame may have arrived, or -1 if there is none. Wait
    /// for it only after recv_frame_with_timeout() has returned false.
    virtual int input_fd() const { return -1; }

    /// Returns std::nullopt if this computer can't send to the peer at the moment.
    virtual std::optional<SourceAddresses> source_addresses() const { return std::nullopt; }

    /// Closes a stream, so that blocked calls return. Does nothing for datagrams, which never block for long.
    virtual void shut_down() {}

    /// Receives for the handshake, which counts irrelevant datagrams. Returns a timeout error if nothing
    /// arrives before the deadline.
    virtual std::expected<DrainedFrame, ConnectError> recv_frame_for_handshake_drain(Instant deadline) = 0;
};

/// Sends and receives datagrams to and from one address, on a socket that can be shared. Cheap to create for
/// a single frame.
class UdpFrameTransport : public FrameTransport {
 public:
    UdpFrameTransport(std::shared_ptr<base::UdpSocket> socket, const base::SocketAddress& peer)
        : socket_(std::move(socket)), peer_(peer) {}

    Outcome<ConnectError> send_frame(const protocol::Frame& frame) override;
    std::unique_ptr<FrameSender> clone_sender() const override;
    std::expected<bool, ConnectError> recv_frame_with_timeout(protocol::Frame& frame,
                                                              Duration timeout) override;
    int input_fd() const override { return socket_->fd(); }
    std::optional<SourceAddresses> source_addresses() const override;
    std::expected<DrainedFrame, ConnectError> recv_frame_for_handshake_drain(Instant deadline) override;

 private:
    std::shared_ptr<base::UdpSocket> socket_;
    base::SocketAddress peer_;
    Bytes encoded_;
    std::optional<base::DatagramBatch> arrived_;  ///< created when a running session receives its first frame
    std::size_t next_arrived_ = 0;
};

/// Writes a frame as it is sent over TCP: its length in four bytes, followed by the frame. Reuses the memory
/// of `out`.
Outcome<protocol::ProtocolError> encode_for_stream(const protocol::Frame& frame, Bytes& out);

/// Sends and receives frames over a TCP connection to a relay. If only part of a frame has arrived before the
/// timeout, later calls complete it.
class TcpFrameTransport : public FrameTransport {
 public:
    /// `send_timeout` limits how long sending a frame may take. std::nullopt means no limit.
    explicit TcpFrameTransport(std::shared_ptr<base::TcpStream> stream,
                               std::optional<Duration> send_timeout = std::nullopt)
        : stream_(std::move(stream)), send_timeout_(send_timeout) {}

    Outcome<ConnectError> send_frame(const protocol::Frame& frame) override;
    std::unique_ptr<FrameSender> clone_sender() const override;
    std::expected<bool, ConnectError> recv_frame_with_timeout(protocol::Frame& frame,
                                                              Duration timeout) override;
    int input_fd() const override { return stream_->fd(); }
    std::optional<SourceAddresses> source_addresses() const override;
    void shut_down() override { stream_->shut_down(); }
    std::expected<DrainedFrame, ConnectError> recv_frame_for_handshake_drain(Instant deadline) override;

 private:
    static constexpr std::size_t kPrefix = 4;

    /// Returns the next frame's bytes, which are valid until the next call.
    std::expected<ByteView, ConnectError> read_next_frame_bytes(std::optional<Instant> deadline);

    std::shared_ptr<base::TcpStream> stream_;
    std::optional<Duration> send_timeout_;
    std::array<std::uint8_t, kPrefix + protocol::Frame::kMaxLen> incoming_;
    std::size_t received_ = 0;
    Bytes encoded_;
};

}  // namespace quillomar::transport
