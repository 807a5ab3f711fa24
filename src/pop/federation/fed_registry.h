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
/// The key isn't the one that the peer id was derived from.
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

/// In which region each host is registered, in the host's own signed words. A record lives for 180 seconds
/// after it was last heard.
class FedRegistry {
 public:
    explicit FedRegistry(std::set<std::string> regions) : regions_(std::move(regions)) {}

    /// False for a record that is older than the one that is known.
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
