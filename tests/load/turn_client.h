#pragma once

#include <expected>
#include <string>

#include "base/udp_socket.h"

namespace quillomar::load {

/// Asks a TURN server (RFC 8656) for a channel to `peer`, and gives a datagram that travels through it.
std::expected<Bytes, std::string> open_turn_channel(const base::UdpSocket& client,
                                                    const base::SocketAddress& server,
                                                    const base::SocketAddress& peer,
                                                    std::size_t datagram_size);

}  // namespace quillomar::load
