#pragma once

#include "base/debug_form.h"
#include "protocol/relay/relay_fields.h"

namespace quillomar::protocol {

/// What a controller found out about the NAT in front of it.
enum class ClientNatType : std::uint8_t { Cone, Symmetric, Unknown };
DEBUG_ENUM(ClientNatType, Cone, Symmetric, Unknown)

/// A controller asks a relay how to reach a host: one line of text.
struct RendezvousRequest {
    std::string host_id;
    std::string client_id;  ///< not read by relays, like the port
    ClientNatType nat = ClientNatType::Unknown;
    std::uint16_t udp_port = 0;
    std::optional<std::string> source_cookie;  ///< as the relay sent it
    std::optional<std::uint32_t> rv;           ///< 2 asks for replies that are bound to the request nonce
    std::optional<Nonce32> request_nonce;
    DEBUG_FIELDS(RendezvousRequest, host_id, client_id, nat, udp_port, source_cookie, rv, request_nonce)
};
/// A request nonce makes it an rv=2 request.
std::string encode_rv1_request(const RendezvousRequest& request);
std::optional<RendezvousRequest> parse_rv1_request(ByteView datagram);

}  // namespace quillomar::protocol
