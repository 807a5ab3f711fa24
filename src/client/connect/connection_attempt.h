#pragma once

#include <atomic>
#include <memory>

#include "base/udp_socket.h"
#include "client/connect/connect_params.h"
#include "client/link/connection_path.h"
#include "transport/controller_handshake.h"

namespace quillomar::client {

/// State of an attempt to connect to the host. If two network paths are tried in parallel, each has its own
/// instance.
struct ConnectionAttempt {
    const ConnectParams& params;
    const transport::ConnectionSigner& signer;
    std::uint64_t connection_id = 0;
    /// Shared by all paths, because NAT mappings and registrations at relays are tied to the local port.
    std::shared_ptr<base::UdpSocket> socket = {};
    /// True once the password has been sent. No other path is tried after that: the host limits the number of
    /// attempts, and a one-time code may already be used up.
    bool password_sent = false;
    bool host_refused = false;  ///< the host has refused the connection, as it would on any other path

    /// If two paths are tried in parallel: the one on which the host has answered first. The other attempt
    /// then ends. The host has only sent it a cookie by then, and keeps no state for it.
    std::shared_ptr<std::atomic<const ConnectionAttempt*>> first_answered = {};
    /// Records that the host has answered on this path. Returns false if it has already answered on the other
    /// one.
    bool claim_first_answer() const {
        const ConnectionAttempt* first = nullptr;
        return !first_answered || first_answered->compare_exchange_strong(first, this) || first == this;
    }
    bool other_path_answered_first() const {
        const ConnectionAttempt* first = first_answered ? first_answered->load() : nullptr;
        return first != nullptr && first != this;
    }

    transport::ControllerHandshakeRequest handshake(const protocol::CandidateNonce& nonce) const {
        return {connection_id, params.host_id, params.password, nonce, params.timeout};
    }
};

/// A network path on which the handshake with the host has succeeded.
struct ConnectedPath {
    std::unique_ptr<transport::FrameTransport> transport;
    transport::ControllerSessions keys;
    ConnectionPath path;
    base::SocketAddress peer;
};
using PathResult = std::expected<ConnectedPath, transport::ConnectError>;

/// Returns the resulting error if the frame states that the host doesn't accept controllers at the moment,
/// otherwise std::nullopt.
std::optional<transport::ConnectError> refusal_in(const protocol::Frame& frame);

/// Returns true if another path may work although this one has failed.
bool may_try_another_path(const ConnectionAttempt& attempt, const transport::ConnectError& error);

}  // namespace quillomar::client
