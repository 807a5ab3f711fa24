#pragma once

#include "client/connect/roads.h"

namespace quillomar::client {

/// The socket of a connection, ready for bursts of video.
std::expected<std::shared_ptr<base::UdpSocket>, transport::ConnectError> open_socket(
    const ConnectParams& params);

/// Reaches the host, or a relay in its place, at this address, over a network that loses datagrams too. The
/// host must begin to answer within `first_answer`, and no attempt begins after twice that time: some roads
/// let only small datagrams through.
std::expected<transport::ControllerSessions, transport::ConnectError> run_udp_handshake(
    Approach& approach, const base::SocketAddress& host, Duration first_answer);

}  // namespace quillomar::client
