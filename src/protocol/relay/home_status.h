#pragma once

#include "crypto/suite.h"
#include "protocol/relay/relay_errors.h"
#include "protocol/relay/relay_fields.h"

namespace quillomar::protocol {

/// Notifies the relays of other regions that a host has registered with this relay, or is no longer
/// registered.
struct HomeStatusRecord {
    std::string host_id;
    std::string region;
    std::uint64_t cid = 0;
    std::uint64_t generation = 0;  ///< generation of the host's registration
    std::uint64_t epoch = 0;       ///< increases with each start of the relay
    std::uint64_t seq = 0;         ///< increases with each record in an epoch
    std::uint64_t issued_at = 0;   ///< Unix time in seconds
    std::uint32_t ttl = 0;         ///< seconds
    bool federated = false;
    bool ready = false;
    crypto::Signature signature{};
    DEBUG_FIELDS(HomeStatusRecord, host_id, region, cid, generation, epoch, seq, issued_at, ttl, federated,
                 ready, signature)
};
Bytes home_status_preimage(const HomeStatusRecord& record);
std::expected<Bytes, std::string> encode_home_status(const HomeStatusRecord& record);
std::expected<HomeStatusRecord, RelayDecodeError> decode_home_status(ByteView frame);

}  // namespace quillomar::protocol
