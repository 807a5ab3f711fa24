#pragma once

#include "client/connect/roads.h"

namespace quillomar::client {

/// Reaches the host through the relay: over its TCP port, and if that fails over UDP.
RoadResult connect_relay_preferring_tcp(Approach& approach, const base::SocketAddress& relay,
                                        const base::SocketAddress& tcp_relay, const std::string& region);

/// Reaches the host at this address, or the relay in its place.
RoadResult connect_over_udp(Approach& approach, const base::SocketAddress& address, ConnectionPath path,
                            std::optional<Duration> first_answer = {});

}  // namespace quillomar::client
