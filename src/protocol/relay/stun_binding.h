#pragma once

#include <array>
#include <optional>

#include "base/bytes.h"
#include "base/socket_address.h"

/// What a NAT makes of an address: a peer asks, and the relay answers with the address that it sees. These
/// are the Binding messages of STUN (RFC 5389).
namespace quillomar::protocol {

using StunTransaction = std::array<std::uint8_t, 12>;

/// Padded, because an answer is never longer than its question: nobody can use a relay to flood others.
Bytes build_stun_binding_request(const StunTransaction& transaction);
/// The answer to a Binding Request; nothing for any other datagram.
std::optional<Bytes> build_stun_binding_response(ByteView datagram, const base::SocketAddress& source);

struct StunBindingResponse {
    StunTransaction transaction{};
    base::SocketAddress mapped;  ///< the peer's address, as the relay sees it
};
/// Nothing when it is another datagram, or tells no address.
std::optional<StunBindingResponse> parse_stun_binding_response(ByteView datagram);

}  // namespace quillomar::protocol
