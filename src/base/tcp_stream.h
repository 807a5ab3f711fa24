#pragma once

#include <span>

#include "base/bytes.h"
#include "base/socket.h"

namespace quillomar::base {

/// A connected TCP stream. Writing to a closed stream returns BrokenPipe and doesn't raise a signal.
class TcpStream : public Socket {
 public:
    /// Returns TimedOut if the peer doesn't answer before the timeout, or if a stop is requested.
    static std::expected<TcpStream, IoError> connect(const SocketAddress& peer,
                                                     std::optional<Duration> timeout = std::nullopt,
                                                     const std::stop_token& stop = {});
    std::expected<SocketAddress, IoError> peer_address() const;

    /// Disables Nagle's algorithm, so that small writes are sent immediately.
    Outcome<IoError> set_no_delay(bool on);
    /// Sends probes to a silent peer after `idle`, then once per `interval`.
    Outcome<IoError> set_keepalive(std::chrono::seconds idle, std::chrono::seconds interval);

    /// Reads the available data, up to the size of the buffer. Returns 0 at the end of the stream, and
    /// WouldBlock if no data arrives before the deadline.
    std::expected<std::size_t, IoError> read(std::span<std::uint8_t> buffer,
                                             std::optional<Instant> deadline = std::nullopt) const;
    std::expected<std::size_t, IoError> try_read(std::span<std::uint8_t> buffer) const;
    /// Fills the whole buffer. Returns UnexpectedEof if the stream ends earlier.
    Outcome<IoError> read_exact(std::span<std::uint8_t> buffer,
                                std::optional<Instant> deadline = std::nullopt) const;

    /// Writes all bytes. Returns WouldBlock if the deadline has passed; some of the bytes may have been sent.
    Outcome<IoError> write_all(ByteView bytes, std::optional<Instant> deadline = std::nullopt) const;
    /// Writes as much as possible. Doesn't block. Returns WouldBlock if nothing can be written.
    std::expected<std::size_t, IoError> try_write(ByteView bytes) const;

    /// Closes the stream in both directions. Wakes all threads that read from it or write to it.
    void shut_down() const;
    /// Closes the stream for writing. Reading remains possible.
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
    /// Returns WouldBlock if no peer connects before the deadline.
    std::expected<Accepted, IoError> accept(std::optional<Instant> deadline = std::nullopt) const;

 private:
    using Socket::Socket;
};

}  // namespace quillomar::base
