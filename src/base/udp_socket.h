#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "base/socket.h"

namespace quillomar::base {

class DatagramBatch;
class OutgoingBatch;

/// An IPv4 or IPv6 datagram socket. Datagrams that are longer than the buffer are truncated.
class UdpSocket : public Socket {
 public:
    struct Received {
        std::size_t size;
        SocketAddress source;
    };

    static std::expected<UdpSocket, IoError> bind(const SocketAddress& local);
    /// Restricts send() and receive() to this peer.
    Outcome<IoError> connect(const SocketAddress& peer) const;

    Outcome<IoError> send(ByteView datagram) const;
    Outcome<IoError> send_to(ByteView datagram, const SocketAddress& target) const;
    /// Sends as many datagrams as possible with one system call, at least one. Returns their number, or an
    /// error if the first one couldn't be sent.
    std::expected<std::size_t, IoError> send_some_to(std::span<const ByteView> datagrams,
                                                     const SocketAddress& target) const;
    /// Sends all datagrams in order, with as few system calls as possible.
    Outcome<IoError> send_all_to(std::span<const ByteView> datagrams, const SocketAddress& target) const;

    /// Sends all datagrams of the batch, each to its own target, with as few system calls as possible, and
    /// clears the batch. Calls `failed` for datagrams that can't be sent, and continues with the others.
    void send(OutgoingBatch& batch,
              const std::function<void(const SocketAddress& target, const IoError&)>& failed) const;

    /// Returns the error "UDP receive timed out" (TimedOut) if nothing arrives before the deadline.
    std::expected<Received, IoError> receive_from(std::span<std::uint8_t> buffer,
                                                  std::optional<Instant> deadline = std::nullopt) const;
    /// Doesn't block. Returns WouldBlock if there is no datagram.
    std::expected<Received, IoError> try_receive_from(std::span<std::uint8_t> buffer) const;
    /// Receives all waiting datagrams that fit into the batch. Doesn't block. Succeeds even if there are
    /// none.
    Outcome<IoError> try_receive(DatagramBatch& batch) const;

 private:
    using Socket::Socket;
};

/// Returns the local address from which this computer sends to the peer, or std::nullopt if it can't.
std::optional<IpAddress> outbound_ip(const SocketAddress& peer);

/// Reusable buffers for several datagrams, filled by UdpSocket::try_receive().
class DatagramBatch {
 public:
    explicit DatagramBatch(std::size_t datagrams = 32, std::size_t bytes_each = 1500);
    ~DatagramBatch();

    /// Returns the number of datagrams from the last call.
    std::size_t size() const { return received_; }
    std::span<std::uint8_t> bytes(std::size_t index);
    SocketAddress source(std::size_t index) const;

 private:
    friend class UdpSocket;
    struct Headers;

    std::size_t bytes_each_;
    std::size_t received_ = 0;
    Bytes buffer_;
    std::unique_ptr<Headers> headers_;
};

/// Datagrams for several targets, sent by UdpSocket::send(). Doesn't copy their bytes.
///
/// Datagrams of the same size for the same target, such as the parts of a video frame, are passed to the
/// system as one message, which is split again just before it is sent.
class OutgoingBatch {
 public:
    explicit OutgoingBatch(std::size_t datagrams = 64);
    ~OutgoingBatch();

    /// The batch has room for as many datagrams as were passed to the constructor.
    void add(ByteView datagram, const SocketAddress& target);
    std::size_t size() const;

 private:
    friend class UdpSocket;
    struct Headers;

    std::unique_ptr<Headers> headers_;
};

}  // namespace quillomar::base
