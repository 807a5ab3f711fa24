#pragma once

#include <array>
#include <optional>

#include "base/bytes.h"
#include "base/socket_address.h"

/// STUN Binding messages (RFC 5389), with which a peer learns its public address: the relay answers with the
/// address that it sees.
namespace quillomar::protocol {

using StunTransaction = std::array<std::uint8_t, 12>;

/// Builds a padded request, because an answer is never longer than its request. Otherwise relays could be
/// used to amplify attacks.
Bytes build_stun_binding_request(const StunTransaction& transaction);
/// Returns the answer to a Binding Request, or std::nullopt for any other datagram.
std::optional<Bytes> build_stun_binding_response(ByteView datagram, const base::SocketAddress& source);

struct StunBindingResponse {
    StunTransaction transaction{};
    base::SocketAddress mapped;  ///< address of the peer as the relay sees it
};
/// Returns std::nullopt for other datagrams, and for responses without an address.
std::optional<StunBindingResponse> parse_stun_binding_response(ByteView datagram);

}  // namespace quillomar::protocol
