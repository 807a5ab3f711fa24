#include "pop/federation/fed_registry.h"

#include "base/address_class.h"
#include "crypto/identifiers.h"

namespace quillomar::pop {
namespace {

using namespace fed_record_error;

constexpr Duration kLifetime = 180s;
constexpr std::size_t kMaxRecords = 1'000'000;

std::unexpected<FedRecordError> refuse(FedRecordError error) { return std::unexpected(std::move(error)); }

std::uint64_t connection_id_of(const crypto::Ed25519PublicKey& host_key) {
    return crypto::derive_connection_id(crypto::derive_device_id_hex(host_key)).value();
}

bool is_signed_by_owner(const protocol::PeerRecord& record) {
    return crypto::default_suite()
        .ed25519_verify(record.host_public_key, bytes_of(pop_peer_record_v2(record)), record.owner_signature)
        .has_value();
}

}  // namespace

std::expected<bool, FedRecordError> FedRegistry::apply(protocol::PeerRecord record, Instant now) {
    if (!regions_.contains(record.pop_region)) return refuse(UnknownPopRegion{record.pop_region});
    if (!base::is_public_ip(record.relay_addr.ip)) return refuse(NonPublicRelay{record.relay_addr.ip});
    // Otherwise a host could sign a record for another host's id and receive its controllers.
    const std::uint64_t connection_id = connection_id_of(record.host_public_key);
    if (record.peer_id != protocol::peer_id_of(connection_id)) return refuse(OwnerKeyMismatch{});

    const auto known = records_.find(connection_id);
    if (known != records_.end()) {
        const protocol::PeerRecord& old = known->second.record;
        if (old.host_public_key != record.host_public_key) return refuse(OwnerKeyMismatch{});
        if (old != record) {  // most records only repeat what was checked before
            if (!is_signed_by_owner(record)) return refuse(BadOwnershipSignature{});
            if (record.generation < old.generation) return false;
            if (record.generation == old.generation && record.relay_addr.text() < old.relay_addr.text())
                return false;
        }
        known->second = {std::move(record), now};
        return true;
    }
    if (!is_signed_by_owner(record)) return refuse(BadOwnershipSignature{});
    if (records_.size() >= kMaxRecords) return refuse(RegistryFull{});
    records_.emplace(connection_id, Entry{std::move(record), now});
    return true;
}

const protocol::PeerRecord* FedRegistry::get(std::uint64_t connection_id) const {
    const auto found = records_.find(connection_id);
    return found == records_.end() ? nullptr : &found->second.record;
}

const protocol::PeerRecord* FedRegistry::get(const crypto::Ed25519PublicKey& host_key) const {
    return get(connection_id_of(host_key));
}

void FedRegistry::remove(std::uint64_t connection_id) { records_.erase(connection_id); }

void FedRegistry::prune_expired(Instant now) {
    std::erase_if(records_, [&](const auto& entry) { return now - entry.second.received > kLifetime; });
}

}  // namespace quillomar::pop
