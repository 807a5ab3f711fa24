#pragma once

#include "client/connect/connection_attempt.h"

namespace quillomar::client {

/// Opens the socket for a connection. Its receive buffer is large enough for bursts of video.
std::expected<std::shared_ptr<base::UdpSocket>, transport::ConnectError> open_socket(
    const ConnectParams& params);

/// Runs the handshake over UDP with the host at this address, or with a relay that forwards it. Packets may
/// get lost. The host must start to answer within `first_answer`. No attempt starts after twice that time,
/// because some networks only let small datagrams through.
std::expected<transport::ControllerSessions, transport::ConnectError> run_udp_handshake(
    ConnectionAttempt& attempt, const base::SocketAddress& host, Duration first_answer);

}  // namespace quillomar::client
