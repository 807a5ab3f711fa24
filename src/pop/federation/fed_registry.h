#pragma once

#include <set>
#include <unordered_map>

#include "base/clock.h"
#include "pop/keyed_hash.h"
#include "protocol/relay/peer_record.h"

namespace quillomar::pop {

namespace fed_record_error {
struct BadOwnershipSignature {
    DEBUG_NAME(BadOwnershipSignature)
};
struct NonPublicRelay {
    base::IpAddress relay;
    DEBUG_PAYLOAD(NonPublicRelay, relay)
};
struct UnknownPopRegion {
    std::string region;
    DEBUG_PAYLOAD(UnknownPopRegion, region)
};
/// The peer id wasn't derived from this key.
struct OwnerKeyMismatch {
    DEBUG_NAME(OwnerKeyMismatch)
};
struct RegistryFull {
    DEBUG_NAME(RegistryFull)
};
}  // namespace fed_record_error

using FedRecordError = std::variant<fed_record_error::BadOwnershipSignature, fed_record_error::NonPublicRelay,
                                    fed_record_error::UnknownPopRegion, fed_record_error::OwnerKeyMismatch,
                                    fed_record_error::RegistryFull>;

/// Stores in which region each host is registered, according to the host's signed record. A record expires
/// 180 seconds after it was last received.
class FedRegistry {
 public:
    explicit FedRegistry(std::set<std::string> regions) : regions_(std::move(regions)) {}

    /// Returns false if a newer record is already known.
    std::expected<bool, FedRecordError> apply(protocol::PeerRecord record, Instant now);
    const protocol::PeerRecord* get(std::uint64_t connection_id) const;
    const protocol::PeerRecord* get(const crypto::Ed25519PublicKey& host_key) const;
    void remove(std::uint64_t connection_id);
    void prune_expired(Instant now);

 private:
    struct Entry {
        protocol::PeerRecord record;
        Instant received;
    };

    const std::set<std::string> regions_;
    std::unordered_map<std::uint64_t, Entry, KeyedHash> records_;
};

}  // namespace quillomar::pop
