#pragma once

#include "client/connect/roads.h"

namespace quillomar::client {

/// The socket of a connection, ready for bursts of video.
std::expected<std::shared_ptr<base::UdpSocket>, transport::ConnectError> open_socket(
    const ConnectParams& params);

/// Reaches the host, or a relay in its place, at this address, over a network that loses datagrams too. The
/// host must begin to answer within `first_answer`; the rest may take the request's whole time.
std::expected<transport::ControllerSessions, transport::ConnectError> run_udp_handshake(
    Approach& approach, const base::SocketAddress& host, Duration first_answer);

}  // namespace quillomar::client
