#include "pop/federation/home_status_ledger.h"

#include <algorithm>

namespace quillomar::pop {
namespace {

using namespace home_status_reject;

constexpr std::uint64_t kMaxSkewSeconds = 60;
constexpr std::uint32_t kMaxTtl = 300;
constexpr Duration kRetention = std::chrono::seconds(kMaxTtl + 2 * kMaxSkewSeconds);
constexpr Duration kSweepInterval = 1s;

}  // namespace

std::expected<bool, HomeStatusRejectReason> HomeStatusLedger::accept(const protocol::HomeStatusRecord& record,
                                                                     const std::string& peer_region,
                                                                     Instant now, std::uint64_t now_s) {
    auto reject = [](auto reason) { return fail(HomeStatusRejectReason(std::move(reason))); };
    if (record.region != peer_region) return reject(AuthorityMismatch{record.region, peer_region});
    const auto key = pinned_keys_.find(record.region);
    if (key == pinned_keys_.end()) return reject(UnknownHome{record.region});
    if (!crypto::default_suite().ed25519_verify(key->second, home_status_preimage(record), record.signature))
        return reject(BadSignature{});
    if (record.ttl == 0 || record.ttl > kMaxTtl) return reject(BadTtl{record.ttl});
    if (record.issued_at > now_s + kMaxSkewSeconds) return reject(FutureSkew{});
    // can't overflow, because issued_at is close to the current time
    const std::uint64_t valid_until = record.issued_at + record.ttl;
    if (valid_until + kMaxSkewSeconds <= now_s) return reject(AlreadyExpired{});
    const std::uint64_t remaining =
        std::min<std::uint64_t>(record.ttl, valid_until - std::min(valid_until, now_s));

    HomeStatusEntry fresh{{record.epoch, record.seq},
                          record.generation,
                          record.federated,
                          now + std::chrono::seconds(remaining),
                          now + kRetention};
    std::lock_guard lock(entries_lock_);
    const Entries::key_type host{record.region, record.host_id};
    if (auto known = entries_.find(host); known != entries_.end()) {
        HomeStatusEntry& entry = known->second;
        if (fresh.version <= entry.version) return reject(NotNewer{entry.version, fresh.version});
        const bool changed = entry.federated != fresh.federated;
        entry = fresh;
        return changed;
    }
    if (entries_.size() >= capacity_ && !make_room(now)) return reject(CapacityFull{});
    entries_.emplace(host, fresh);
    return fresh.federated;
}

bool HomeStatusLedger::vetoes_federation(const std::string& region, const std::string& host_id,
                                         std::uint64_t generation, Instant now) const {
    std::lock_guard lock(entries_lock_);
    const auto found = entries_.find({region, host_id});
    if (found == entries_.end()) return false;
    const HomeStatusEntry& entry = found->second;
    return !entry.federated && entry.generation == generation && entry.expires > now;
}

bool HomeStatusLedger::make_room(Instant now) {
    if (now - last_sweep_ < kSweepInterval) return false;
    last_sweep_ = now;
    return std::erase_if(entries_, [&](const auto& entry) { return entry.second.retained_until <= now; }) > 0;
}

}  // namespace quillomar::pop
