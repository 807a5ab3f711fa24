#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "pop/tcp_port.h"
#include "protocol/relay/federation_request.h"
#include "protocol/relay/peer_record.h"

namespace quillomar::pop {

/// A controller's TCP connection to a host in another region.
class FederatedLeg {
 public:
    /// Closes the stream to the home relay, unless forward() was called.
    virtual ~FederatedLeg() = default;
    /// Starts copying between the controller and the home relay. Doesn't block. Calls `when_over` when either
    /// side has closed the connection.
    virtual void forward(base::TcpStream client, std::function<void()> when_over) = 0;
};

/// The relays of other regions. This base class is for a relay without federation.
///
/// All functions except redeem(), start() and stop() may only be called on the control loop's thread.
class Federation {
 public:
    using EntryCookie = std::array<std::uint8_t, 32>;

    virtual ~Federation() = default;

    // Hosts of other regions

    virtual bool has_peers() const { return false; }
    /// Returns true for the UDP address of a configured relay.
    virtual bool is_peer(const base::SocketAddress&) const { return false; }
    /// Returns false if there should be a tunnel to this region, but there is none.
    virtual bool reaches(const std::string& /*region*/) const { return true; }
    /// Processes another relay's record about its hosts. Returns false for any other datagram.
    virtual bool handle_delta(ByteView /*datagram*/, const base::SocketAddress& /*source*/, Instant) {
        return false;
    }
    /// Returns the record of a host in any region.
    virtual const protocol::PeerRecord* find(std::uint64_t /*connection_id*/) const { return nullptr; }
    /// Returns true if controllers reach this host through the tunnel between the relays instead of over UDP.
    virtual bool uses_tunnel(const protocol::PeerRecord&, Instant) const { return false; }
    /// Forwards a controller's request to the host's home relay. The answer is sent to the controller
    /// automatically. Returns a cookie if the controller must prove its address first.
    virtual std::optional<EntryCookie> request(const protocol::ZqRv1FedRequest&,
                                               const std::optional<protocol::Nonce32>& /*request_nonce*/,
                                               const base::SocketAddress& /*source*/, Instant) {
        return {};
    }
    /// Returns the attempt that a controller's first TCP frame belongs to. Thread-safe.
    virtual std::unique_ptr<FederatedLeg> redeem(const protocol::ZqRv1FedAttach&) { return nullptr; }

    // Hosts of this relay

    /// The host has a new binding. Controllers that are connecting must request it again.
    virtual void host_bound(const crypto::Ed25519PublicKey&) {}
    /// Announces a host that is now registered here to the other relays. `record` contains the host's
    /// signature.
    virtual void host_published(std::uint64_t /*connection_id*/, const protocol::PeerRecord&, Instant) {}
    /// The host has left. Its binding and its TCP connections no longer exist.
    virtual void host_left(std::uint64_t /*connection_id*/, const crypto::Ed25519PublicKey&) {}

    /// Call it at least once per second.
    virtual void housekeeping(Instant) {}

    // Tunnels to the other relays

    /// `tcp` provides the connections of hosts that wait for controllers. It must exist until stop() is
    /// called.
    virtual void start(TcpRelay& /*tcp*/) {}
    /// Ends all sessions through tunnels.
    virtual void stop() {}
};

}  // namespace quillomar::pop
