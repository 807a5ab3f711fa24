#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "pop/tcp_port.h"
#include "protocol/relay/federation_request.h"
#include "protocol/relay/peer_record.h"

namespace quillomar::pop {

/// A controller's TCP leg whose host is registered in another region.
class FederatedLeg {
 public:
    /// Gives the stream to the home relay up, if carry() hasn't used it.
    virtual ~FederatedLeg() = default;
    /// Copies between the controller and the home relay from now on, and doesn't wait for it. `when_over`
    /// runs once one of them has ended.
    virtual void carry(base::TcpStream client, std::function<void()> when_over) = 0;
};

/// What the relays of other regions are to this one. This class is for a relay that knows no others.
///
/// All but redeem(), start() and stop() are called on the control loop's thread only.
class Federation {
 public:
    using EntryCookie = std::array<std::uint8_t, 32>;

    virtual ~Federation() = default;

    // The hosts of other regions.

    virtual bool has_peers() const { return false; }
    /// True for the UDP address of a configured relay.
    virtual bool is_peer(const base::SocketAddress&) const { return false; }
    /// False when there should be a tunnel to this region and there is none.
    virtual bool reaches(const std::string& /*region*/) const { return true; }
    /// Takes what another relay says of its hosts; false for any other datagram.
    virtual bool take_delta(ByteView /*datagram*/, const base::SocketAddress& /*source*/, Instant) {
        return false;
    }
    /// The record of a host, whichever region it is registered in.
    virtual const protocol::PeerRecord* find(std::uint64_t /*connection_id*/) const { return nullptr; }
    /// Whether controllers reach this host through the tunnel between the relays, not over UDP.
    virtual bool uses_tunnel(const protocol::PeerRecord&, Instant) const { return false; }
    /// Passes a controller's request on to the host's home relay, whose answer goes to the controller by
    /// itself. Gives the cookie with which the controller must first prove its address.
    virtual std::optional<EntryCookie> request(const protocol::ZqRv1FedRequest&,
                                               const std::optional<protocol::Nonce32>& /*request_nonce*/,
                                               const base::SocketAddress& /*source*/, Instant) {
        return {};
    }
    /// Finds the attempt that a controller's first TCP frame belongs to. From any thread.
    virtual std::unique_ptr<FederatedLeg> redeem(const protocol::ZqRv1FedAttach&) { return nullptr; }

    // The hosts of this relay.

    /// The host has a new binding: whoever is on the way to it has to ask again.
    virtual void host_bound(const crypto::Ed25519PublicKey&) {}
    /// The host is registered here now: the others may know. `record` carries the host's own signature.
    virtual void host_published(std::uint64_t /*connection_id*/, const protocol::PeerRecord&, Instant) {}
    /// The host left; its binding and its TCP legs are gone.
    virtual void host_left(std::uint64_t /*connection_id*/, const crypto::Ed25519PublicKey&) {}

    /// Called at least once a second.
    virtual void housekeeping(Instant) {}

    // The tunnels to the other relays.

    /// `tcp` has the legs of hosts that wait for controllers. It must live until stop().
    virtual void start(TcpRelay& /*tcp*/) {}
    /// Ends every session that goes through a tunnel.
    virtual void stop() {}
};

}  // namespace quillomar::pop
