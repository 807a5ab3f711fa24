#pragma once

#include "crypto/suite.h"
#include "protocol/relay/relay_fields.h"

/// A record, signed by the host, that states at which relay it is registered. Relays forward these records to
/// each other.
namespace quillomar::protocol {

struct PeerRecord {
    std::string peer_id;
    crypto::Ed25519PublicKey host_public_key{};
    std::string pop_region;
    base::SocketAddress relay_addr;
    std::optional<base::IpAddress> public_ip;
    std::uint64_t generation = 0;
    crypto::Signature owner_signature{};  ///< the host's signature of pop_peer_record_v2()
    DEBUG_FIELDS(PeerRecord, peer_id, host_public_key, pop_region, relay_addr, public_ip, generation,
                 owner_signature)
};

/// Returns the peer id of a host.
std::string peer_id_of(std::uint64_t connection_id);

std::string pop_peer_record_v2(const PeerRecord& record);

std::string encode_federation_delta(const PeerRecord& record);
bool is_federation_message(ByteView datagram);
std::expected<PeerRecord, std::string> decode_federation_delta(ByteView datagram);

}  // namespace quillomar::protocol
