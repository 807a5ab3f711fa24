#pragma once

#include <expected>
#include <string>

#include "client/connect/relay_client.h"
#include "protocol/relay/pop_directory.h"
#include "protocol/relay/rendezvous_request.h"
#include "protocol/relay/stun_binding.h"

namespace quillomar::client {

/// Resolves a relay's endpoint to an address of the socket's address family. The name lookup may take
/// seconds.
std::expected<base::SocketAddress, std::string> resolve_for(const base::UdpSocket& socket,
                                                            const std::string& endpoint);

/// Determines the type of the NAT in front of a socket. Two ports of the relay report the port number from
/// which they receive datagrams. If the numbers are equal, it is a cone NAT, otherwise a symmetric one. The
/// result is Unknown on errors, or after half a second.
class NatProbe {
 public:
    /// Sends the requests. The answers arrive at `socket`, and must be passed to handle_answer().
    NatProbe(const base::UdpSocket& socket, const base::SocketAddress& rendezvous_address,
             const protocol::PopEndpoint* selected_pop);

    /// Returns false if the datagram isn't an answer to this probe.
    bool handle_answer(ByteView datagram, const base::SocketAddress& source);
    /// Blocks until both answers have arrived or the time is up. `relay_client` must pass its datagrams to
    /// handle_answer().
    protocol::ClientNatType result(const RelayClient& relay_client) const;

 private:
    struct Port {
        base::SocketAddress address;
        protocol::StunTransaction transaction;
        std::optional<std::uint16_t> reported_port = {};
    };

    std::vector<Port> ports_;  ///< empty if the relay has no second port
    Instant deadline_;
};

}  // namespace quillomar::client
