#pragma once

#include "base/debug_form.h"
#include "protocol/relay/relay_fields.h"

namespace quillomar::protocol {

/// The type of NAT that the controller has detected.
enum class ClientNatType : std::uint8_t { Cone, Symmetric, Unknown };

/// A controller's request for the address of a host: one line of text.
struct RendezvousRequest {
    std::string host_id;
    std::string client_id;  ///< ignored by relays, like udp_port
    ClientNatType nat = ClientNatType::Unknown;
    std::uint16_t udp_port = 0;
    std::optional<std::string> source_cookie;  ///< cookie received from the relay
    std::optional<std::uint32_t> rv;           ///< 2: the reply must be bound to the request nonce
    std::optional<Nonce32> request_nonce;
    DEBUG_FIELDS(RendezvousRequest, host_id, client_id, nat, udp_port, source_cookie, rv, request_nonce)
};
/// If `request_nonce` is set, encodes a request with rv=2.
std::string encode_rv1_request(const RendezvousRequest& request);
std::optional<RendezvousRequest> parse_rv1_request(ByteView datagram);

}  // namespace quillomar::protocol
