#pragma once

#include <expected>
#include <string>

#include "client/connect/relay_talk.h"
#include "protocol/relay/pop_directory.h"
#include "protocol/relay/rendezvous_request.h"
#include "protocol/relay/stun_binding.h"

namespace quillomar::client {

/// The address of a relay's host name and port that this socket can reach. The name look-up may take seconds.
std::expected<base::SocketAddress, std::string> resolve_for(const base::UdpSocket& socket,
                                                            const std::string& endpoint);

/// What the NAT in front of a socket does: two ports of the relay say where they see it. Cone: they see the
/// same port. Whatever goes wrong only makes it Unknown, within half a second.
class NatProbe {
 public:
    /// Asks them, on the talk's socket, and goes on listening there.
    NatProbe(const base::UdpSocket& socket, const base::SocketAddress& rendezvous_address,
             const protocol::PopEndpoint* selected_pop);

    /// False when the datagram isn't an answer to it.
    bool take(ByteView datagram, const base::SocketAddress& source);
    /// Waits for what is still missing; `talk` shows it what comes.
    protocol::ClientNatType result(const RelayTalk& talk) const;

 private:
    struct Port {
        base::SocketAddress address;
        protocol::StunTransaction transaction;
        std::optional<std::uint16_t> sees = {};
    };

    std::vector<Port> ports_;  ///< none: there is nothing to compare
    Instant deadline_;
};

}  // namespace quillomar::client
