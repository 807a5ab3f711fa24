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

/// An IPv4 or IPv6 datagram socket. A datagram longer than the buffer is cut to it.
class UdpSocket : public Socket {
 public:
    struct Received {
        std::size_t size;
        SocketAddress source;
    };

    static std::expected<UdpSocket, IoError> bind(const SocketAddress& local);
    /// From now on talks to this peer only: send() and receive().
    Outcome<IoError> connect(const SocketAddress& peer) const;

    Outcome<IoError> send(ByteView datagram) const;
    Outcome<IoError> send_to(ByteView datagram, const SocketAddress& target) const;
    /// Sends the first datagrams with one system call: at least one, or fails because of the first. Says how
    /// many went out.
    std::expected<std::size_t, IoError> send_some_to(std::span<const ByteView> datagrams,
                                                     const SocketAddress& target) const;
    /// Sends one datagram after the other with as few system calls as possible.
    Outcome<IoError> send_all_to(std::span<const ByteView> datagrams, const SocketAddress& target) const;

    /// Sends all datagrams of the batch, each to its own target, with as few system calls as possible, and
    /// empties it. One that can't be sent is told to `failed` and doesn't hold up the others.
    void send(OutgoingBatch& batch,
              const std::function<void(const SocketAddress& target, const IoError&)>& failed) const;

    /// When nothing comes until the deadline, it fails with "UDP receive timed out" (TimedOut).
    std::expected<Received, IoError> receive_from(std::span<std::uint8_t> buffer,
                                                  std::optional<Instant> deadline = std::nullopt) const;
    /// Takes what is there; fails with WouldBlock when there is nothing.
    std::expected<Received, IoError> try_receive_from(std::span<std::uint8_t> buffer) const;
    /// Takes as many waiting datagrams as the batch holds, without waiting itself: none is no error.
    Outcome<IoError> try_receive(DatagramBatch& batch) const;

 private:
    using Socket::Socket;
};

/// Room for several datagrams that UdpSocket::try_receive fills, again and again.
class DatagramBatch {
 public:
    explicit DatagramBatch(std::size_t datagrams = 32, std::size_t bytes_each = 1500);
    ~DatagramBatch();

    /// How many datagrams the last call received.
    std::size_t size() const { return received_; }
    std::span<std::uint8_t> bytes(std::size_t index);
    SocketAddress source(std::size_t index) const;

 private:
    friend class UdpSocket;
    struct Headers;

    std::size_t bytes_each_;
    std::size_t received_ = 0;
    Bytes room_;
    std::unique_ptr<Headers> headers_;
};

/// Datagrams that UdpSocket::send() sends to several targets. It holds no copy of their bytes.
///
/// Those of one size that go to one target, as the parts of a picture do, reach the system as one, which cuts
/// them apart again at the very end.
class OutgoingBatch {
 public:
    explicit OutgoingBatch(std::size_t datagrams = 64);
    ~OutgoingBatch();

    /// There is room for as many as the constructor was told.
    void add(ByteView datagram, const SocketAddress& target);
    std::size_t size() const;

 private:
    friend class UdpSocket;
    struct Headers;

    std::unique_ptr<Headers> headers_;
};

}  // namespace quillomar::base
