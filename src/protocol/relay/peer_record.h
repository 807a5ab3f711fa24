#pragma once

#include "crypto/suite.h"
#include "protocol/relay/relay_fields.h"

namespace quillomar::protocol {

/// States at which relay a host is registered. The host signs it, and relays forward it to each other.
struct PeerRecord {
    std::string peer_id;
    crypto::Ed25519PublicKey host_public_key{};
    std::string pop_region;
    base::SocketAddress relay_addr;
    std::optional<base::IpAddress> public_ip;
    std::uint64_t generation = 0;
    crypto::Signature owner_signature{};  ///< by the host
    DEBUG_FIELDS(PeerRecord, peer_id, host_public_key, pop_region, relay_addr, public_ip, generation,
                 owner_signature)
};

/// Returns the `peer_id` of the host with this connection id.
std::string peer_id_of(std::uint64_t connection_id);

/// Returns the text that the host signs.
std::string pop_peer_record_v2(const PeerRecord& record);

/// Returns the datagram in which relays send the record.
std::string encode_federation_delta(const PeerRecord& record);
bool is_federation_message(ByteView datagram);
std::expected<PeerRecord, std::string> decode_federation_delta(ByteView datagram);

}  // namespace quillomar::protocol
