#pragma once

#include <expected>
#include <string>

#include "base/udp_socket.h"
#include "protocol/relay/pop_directory.h"
#include "protocol/relay/rendezvous_request.h"

namespace quillomar::client {

/// The address of a relay's host name and port that this socket can reach. The name look-up may take seconds.
std::expected<base::SocketAddress, std::string> resolve_for(const base::UdpSocket& socket,
                                                            const std::string& endpoint);

/// What the NAT in front of this socket does: two ports of the relay say where they see it. Cone: they see
/// the same port. Whatever goes wrong only makes it Unknown, within half a second.
protocol::ClientNatType detect_client_nat_type(const base::UdpSocket& socket,
                                               const base::SocketAddress& rendezvous_address,
                                               const protocol::PopEndpoint* selected_pop);

}  // namespace quillomar::client
