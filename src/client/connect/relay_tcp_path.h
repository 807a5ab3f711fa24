#pragma once

#include <stop_token>
#include <string>

#include "client/connect/connection_attempt.h"
#include "protocol/relay/federated_reply.h"

/// Connects to the host through a relay's TCP port. The controller first proves to the relay that it is the
/// one that has requested the host.
namespace quillomar::client {

/// Closes the connection immediately if a stop is requested.
PathResult attach_to_relay(ConnectionAttempt& attempt, const base::SocketAddress& relay,
                           const std::string& region, const std::stop_token& stop = {});

/// Connects to a host in another region. The relay forwards the connection to the relay of that region, as
/// agreed in the rendezvous.
PathResult attach_to_other_region(ConnectionAttempt& attempt, const protocol::FederatedReply& agreed);

}  // namespace quillomar::client
