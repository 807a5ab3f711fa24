#pragma once

#include <stop_token>
#include <string>

#include "client/connect/roads.h"
#include "protocol/relay/federated_reply.h"

/// Reaches the host through a relay's TCP port. The controller first proves to the relay that it is the one
/// that asked for the host.
namespace quillomar::client {

/// A stop closes the connection at once.
RoadResult attach_to_relay(Approach& approach, const base::SocketAddress& relay, const std::string& region,
                           const std::stop_token& stop = {});

/// The relay carries the stream on to the one of the host's region, with which it has agreed on this attempt.
RoadResult attach_to_other_region(Approach& approach, const protocol::FederatedReply& agreed);

}  // namespace quillomar::client
