#pragma once

#include <expected>
#include <string>

#include "base/udp_socket.h"

namespace quillomar::load {

/// Opens a channel to `peer` on a TURN server (RFC 8656). Returns a datagram that the server forwards to the
/// peer.
std::expected<Bytes, std::string> open_turn_channel(const base::UdpSocket& client,
                                                    const base::SocketAddress& server,
                                                    const base::SocketAddress& peer,
                                                    std::size_t datagram_size);

}  // namespace quillomar::load
