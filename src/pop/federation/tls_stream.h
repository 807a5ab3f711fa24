#pragma once

#include <memory>
#include <span>

#include "base/tcp_stream.h"
#include "pop/federation/tunnel_identity.h"
#include "pop/federation/tunnel_role.h"

namespace quillomar::pop {

/// A TCP stream between two relays that have proved to each other who they are.
class TlsStream {
 public:
    /// Does the handshake; the peer must present the certificate of one of `trusted`.
    static std::expected<TlsStream, base::IoError> establish(base::TcpStream socket, TunnelRole role,
                                                             const TunnelIdentity& identity,
                                                             std::span<const PinnedPeer> trusted,
                                                             Instant deadline,
                                                             const std::stop_token& stop = {});
    TlsStream(TlsStream&&) noexcept;
    ~TlsStream();

    /// Which one of `trusted` it is.
    const PinnedPeer& peer() const;
    /// Whether both sides know home-status messages.
    bool carries_home_status() const;

    int fd() const;
    /// Takes what is there; 0 at the end of the stream. Fails with WouldBlock when there is nothing.
    std::expected<std::size_t, base::IoError> try_read(std::span<std::uint8_t> buffer);
    /// Writes what fits. After WouldBlock the next call begins with the same bytes.
    std::expected<std::size_t, base::IoError> try_write(ByteView bytes);

 private:
    struct Session;
    explicit TlsStream(std::unique_ptr<Session> session);

    std::unique_ptr<Session> session_;
};

}  // namespace quillomar::pop
