#pragma once

#include <atomic>
#include <memory>

#include "base/udp_socket.h"
#include "client/connect/connect_params.h"
#include "client/link/connection_path.h"
#include "transport/controller_handshake.h"

namespace quillomar::client {

/// One connection attempt, on whichever road it tries to reach the host. Where it tries two at once, each has
/// one of its own.
struct Approach {
    const ConnectParams& params;
    const transport::ConnectionSigner& signer;
    std::uint64_t connection_id = 0;
    /// The only one for all roads: a hole in a NAT and a place at a relay belong to one port.
    std::shared_ptr<base::UdpSocket> socket = {};
    /// Then no other road is tried: it counts as one of few tries and may have been good only once.
    bool password_shown = false;
    bool host_refused = false;  ///< it says so itself, as it would on any other road

    /// Of two roads that are tried at once, the one on which the host has answered first. The other one ends:
    /// the host has only sent it a cookie by then, and knows nothing of it.
    std::shared_ptr<std::atomic<const Approach*>> first_answered = {};
    /// Notes an answer of the host; false when the other road had one before.
    bool may_go_on() const {
        const Approach* first = nullptr;
        return !first_answered || first_answered->compare_exchange_strong(first, this) || first == this;
    }
    bool is_overtaken() const {
        const Approach* first = first_answered ? first_answered->load() : nullptr;
        return first != nullptr && first != this;
    }

    transport::ControllerHandshakeRequest handshake(const protocol::CandidateNonce& nonce) const {
        return {connection_id, params.host_id, params.password, nonce, params.timeout};
    }
};

/// The host has answered on this road, and shares keys with the controller.
struct OpenRoad {
    std::unique_ptr<transport::FrameTransport> transport;
    transport::ControllerSessions keys;
    ConnectionPath path;
    base::SocketAddress peer;
};
using RoadResult = std::expected<OpenRoad, transport::ConnectError>;

/// What the attempt comes to when the host says that it takes no controller now; nothing when the frame says
/// something else.
std::optional<transport::ConnectError> refusal_in(const protocol::Frame& frame);

/// Whether another road may still lead to the host after this one has failed.
bool may_try_another_road(const Approach& approach, const transport::ConnectError& error);

}  // namespace quillomar::client
