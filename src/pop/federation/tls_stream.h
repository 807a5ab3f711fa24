#pragma once

#include <memory>
#include <span>

#include "base/tcp_stream.h"
#include "pop/federation/tunnel_identity.h"
#include "pop/federation/tunnel_role.h"

namespace quillomar::pop {

/// A TLS connection between two relays that have authenticated each other.
class TlsStream {
 public:
    /// Performs the handshake. The peer must present the certificate of one of `trusted`.
    static std::expected<TlsStream, base::IoError> establish(base::TcpStream socket, TunnelRole role,
                                                             const TunnelIdentity& identity,
                                                             std::span<const PinnedPeer> trusted,
                                                             Instant deadline,
                                                             const std::stop_token& stop = {});
    TlsStream(TlsStream&&) noexcept;
    ~TlsStream();

    /// Returns the peer from `trusted` whose certificate was presented.
    const PinnedPeer& peer() const;
    /// Returns true if both sides support home-status messages.
    bool carries_home_status() const;

    int fd() const;
    /// Reads the available data. Returns 0 at the end of the stream, and the error WouldBlock if there is no
    /// data.
    std::expected<std::size_t, base::IoError> try_read(std::span<std::uint8_t> buffer);
    /// Writes as much as possible. After WouldBlock, the next call must start with the same bytes.
    std::expected<std::size_t, base::IoError> try_write(ByteView bytes);

 private:
    struct Session;
    explicit TlsStream(std::unique_ptr<Session> session);

    std::unique_ptr<Session> session_;
};

}  // namespace quillomar::pop
