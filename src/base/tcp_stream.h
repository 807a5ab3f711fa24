#pragma once

#include <span>

#include "base/bytes.h"
#include "base/socket.h"

namespace quillomar::base {

/// A connected TCP stream. Writing to a closed one gives BrokenPipe, never a signal.
class TcpStream : public Socket {
 public:
    /// Fails with TimedOut when the peer hasn't answered by then, or the stop comes first.
    static std::expected<TcpStream, IoError> connect(const SocketAddress& peer,
                                                     std::optional<Duration> timeout = std::nullopt,
                                                     const std::stop_token& stop = {});
    std::expected<SocketAddress, IoError> peer_address() const;

    /// Sends small writes at once.
    Outcome<IoError> set_no_delay(bool on);
    /// Probes a silent peer after `idle`, then every `interval`. Whole seconds.
    Outcome<IoError> set_keepalive(std::chrono::seconds idle, std::chrono::seconds interval);

    /// Reads what is there, at most the buffer; 0 at the end of the stream. When nothing comes until the
    /// deadline, it fails with WouldBlock.
    std::expected<std::size_t, IoError> read(std::span<std::uint8_t> buffer,
                                             std::optional<Instant> deadline = std::nullopt) const;
    std::expected<std::size_t, IoError> try_read(std::span<std::uint8_t> buffer) const;
    /// Fills the buffer; a stream that ends before gives UnexpectedEof.
    Outcome<IoError> read_exact(std::span<std::uint8_t> buffer,
                                std::optional<Instant> deadline = std::nullopt) const;

    /// Fails with WouldBlock when the time is up; a part of the bytes may then be on its way.
    Outcome<IoError> write_all(ByteView bytes, std::optional<Instant> deadline = std::nullopt) const;
    /// Writes what fits without waiting; fails with WouldBlock when nothing does.
    std::expected<std::size_t, IoError> try_write(ByteView bytes) const;

    /// Ends the stream in both directions, which wakes every thread that reads or writes it.
    void shut_down() const;
    /// Tells the peer that nothing more will come; reading goes on.
    void shut_down_writing() const;

 private:
    friend class TcpListener;
    explicit TcpStream(FileDescriptor fd) : Socket(std::move(fd)) {}
};

class TcpListener : public Socket {
 public:
    struct Accepted {
        TcpStream stream;
        SocketAddress peer;
    };

    static std::expected<TcpListener, IoError> bind(const SocketAddress& local);
    /// When nobody connects until the deadline, it fails with WouldBlock.
    std::expected<Accepted, IoError> accept(std::optional<Instant> deadline = std::nullopt) const;

 private:
    using Socket::Socket;
};

}  // namespace quillomar::base
