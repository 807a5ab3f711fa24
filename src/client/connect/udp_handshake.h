#pragma once

#include <expected>
#include <memory>

#include "base/udp_socket.h"
#include "client/connect/connect_params.h"
#include "transport/controller_handshake.h"

namespace quillomar::client {

/// The socket of a connection, ready for bursts of video.
std::expected<std::shared_ptr<base::UdpSocket>, transport::ConnectError> open_socket(
    const ConnectParams& params);

struct UdpHandshake {
    std::shared_ptr<base::UdpSocket> socket;
    transport::ControllerSessions keys;
};

/// Reaches the host at its own address, over a network that loses datagrams too. Begins on this socket and
/// goes on with others until the request's time is over.
std::expected<UdpHandshake, transport::ConnectError> run_udp_handshake(
    std::shared_ptr<base::UdpSocket> socket, const ConnectParams& params, std::uint64_t connection_id,
    const transport::ConnectionSigner& signer);

}  // namespace quillomar::client
