#include "pop/federation/home_status_producer.h"

namespace quillomar::pop {
namespace {

constexpr Duration kLifetime = std::chrono::seconds(HomeStatusProducer::kTtlSeconds);

}  // namespace

void HomeStatusProducer::update(const std::string& host_id, std::uint64_t connection_id,
                                std::uint64_t generation) {
    change(host_id, connection_id, generation, std::nullopt);
}

void HomeStatusProducer::withdraw(const std::string& host_id, std::uint64_t connection_id,
                                  std::uint64_t generation, Instant now) {
    change(host_id, connection_id, generation, now);
}

void HomeStatusProducer::change(const std::string& host_id, std::uint64_t connection_id,
                                std::uint64_t generation, std::optional<Instant> withdrawn) {
    std::lock_guard lock(hosts_lock_);
    Host& host = hosts_[connection_id];
    changes_.erase(host.change);
    host = {host_id, generation, ++last_change_, withdrawn};
    changes_.emplace(host.change, connection_id);
}

std::optional<std::uint64_t> HomeStatusProducer::generation_of(std::uint64_t connection_id) const {
    std::lock_guard lock(hosts_lock_);
    const auto host = hosts_.find(connection_id);
    if (host == hosts_.end() || host->second.withdrawn) return std::nullopt;
    return host->second.generation;
}

std::optional<protocol::HomeStatusRecord> HomeStatusProducer::next(Reader& reader, Instant now,
                                                                   std::uint64_t now_s) {
    protocol::HomeStatusRecord record;
    {
        std::lock_guard lock(hosts_lock_);
        if (now - reader.started_at_ >= kLifetime / 2) reader = Reader(now);
        auto change = changes_.upper_bound(reader.position_);
        while (true) {
            if (change == changes_.end()) return std::nullopt;
            const auto host = hosts_.find(change->second);
            if (!host->second.withdrawn || now - *host->second.withdrawn < kLifetime) break;
            hosts_.erase(host);
            change = changes_.erase(change);
        }
        const Host& host = hosts_.at(change->second);
        reader.position_ = change->first;
        record.host_id = host.host_id;
        record.cid = change->second;
        record.generation = host.generation;
        record.federated = record.ready = !host.withdrawn;
        record.seq = ++last_seq_;
    }
    record.region = region_;
    record.epoch = epoch_;
    record.issued_at = now_s;
    record.ttl = kTtlSeconds;
    record.signature = crypto::default_suite().ed25519_sign(signing_seed_, home_status_preimage(record));
    return record;
}

}  // namespace quillomar::pop
