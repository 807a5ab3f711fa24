#pragma once

#include <deque>
#include <optional>
#include <string>

#include "host/session/session_handshake.h"
#include "host/session/unencrypted_link.h"
#include "protocol/handshake/handshake_records.h"
#include "transport/host_handshake.h"

namespace quillomar::host {

/// Continues a running session when its controller connects again, from another address or with new keys. The
/// controller must prove that it has the key with which it was admitted. Other peers can't disturb the
/// session.
class Replacement {
 public:
    Replacement(AdmittedSession& session, const SessionStartContext& context)
        : session_(session),
          unauthenticated_log_(session.link.unauthenticated_log),
          context_(context),
          peers_{session.link.peer} {}

    void on_client_hello(const ReceivedFrame& received, Instant now);

    /// The new connection of the session.
    struct NewConnection {
        transport::HostHandshake::Sessions sessions;
        HostAuthAnswer last_answer;
        base::SocketAddress peer;
    };
    /// Returns the new connection if the ClientAuth completes a pending replacement.
    std::optional<NewConnection> on_client_auth(const ReceivedFrame& received, Instant now);

    void drop_expired(Instant now);

 private:
    struct Pending {
        UnencryptedLink link;
        Bytes client_hello;
        transport::HostHandshake handshake;
        Instant expires;
    };

    /// Returns the ClientHello if it proves its source address and contains an unused nonce.
    std::optional<protocol::ClientHelloV3> pass_gate(const ReceivedFrame& received, Instant now) const;
    bool should_yield_to(const protocol::ClientHelloV3& hello, Instant now) const;
    std::expected<Pending, std::string> answer(const protocol::ClientHelloV3& hello,
                                               const base::SocketAddress& source, Instant now) const;
    std::expected<NewConnection, std::string> complete(Pending& pending, ByteView client_auth) const;
    Outcome<std::string> check_still_trusted(std::string_view refusal) const;
    void refuse(const base::SocketAddress& source) const;
    void log_dropped(const base::SocketAddress& source, std::string_view reason, Instant now) const;

    const AdmittedSession& session_;
    base::RateLimitedLog& unauthenticated_log_;
    const SessionStartContext& context_;
    std::optional<Pending> pending_;
    std::deque<base::SocketAddress> peers_;  ///< addresses that the session's controller has used
};

}  // namespace quillomar::host
