#include "pop/serve/rendezvous_table.h"

namespace quillomar::pop {
namespace {

constexpr double kMostHosts = 1024;
/// After a restart all hosts come at once, and leave as fast as they are admitted. Forged ones stay.
constexpr double kAtEase = 128;
constexpr TokenRate kNewcomers{128, 4};
constexpr std::size_t kMostOfAPrefix = 64;
constexpr Duration kLifetime = 180s;

}  // namespace

std::uint64_t source_prefix(const base::IpAddress& source) {
    const base::IpAddress ip = source.unmapped();
    std::uint64_t prefix = ip.is_v4() ? 4 : 6;
    for (const std::uint8_t octet : ip.octets().first(ip.is_v4() ? 3 : 6)) prefix = prefix << 8 | octet;
    return prefix;
}

void PrefixCounts::remove(std::uint64_t prefix) {
    const auto found = counts_.find(prefix);
    if (found != counts_.end() && --found->second == 0) counts_.erase(found);
}

std::size_t PrefixCounts::of(std::uint64_t prefix) const {
    const auto found = counts_.find(prefix);
    return found == counts_.end() ? 0 : found->second;
}

RendezvousTable::RendezvousTable(Instant now, double growth)
    : most_hosts_(static_cast<std::size_t>(kMostHosts * growth)),
      at_ease_(static_cast<std::size_t>(kAtEase * growth)),
      newcomers_(kNewcomers * growth, now) {}

std::optional<RendezvousRefusal> RendezvousTable::admit(std::uint64_t connection_id,
                                                        const base::SocketAddress& source, Instant now) {
    const std::uint64_t prefix = source_prefix(source.ip);
    if (const auto known = hosts_.find(connection_id); known != hosts_.end()) {
        prefixes_.remove(source_prefix(known->second.source.ip));
        known->second = {source, now + kLifetime};
    } else {
        if (hosts_.size() >= most_hosts_) return RendezvousRefusal::TableFull;
        if (prefixes_.of(prefix) >= kMostOfAPrefix) return RendezvousRefusal::PrefixFull;
        if (hosts_.size() >= at_ease_ && !newcomers_.take(now)) return RendezvousRefusal::RateLimited;
        hosts_.emplace(connection_id, Entry{source, now + kLifetime});
    }
    prefixes_.add(prefix);
    return std::nullopt;
}

std::optional<base::SocketAddress> RendezvousTable::find(std::uint64_t connection_id) const {
    const auto found = hosts_.find(connection_id);
    return found == hosts_.end() ? std::nullopt : std::optional(found->second.source);
}

void RendezvousTable::remove(std::uint64_t connection_id) {
    const auto found = hosts_.find(connection_id);
    if (found == hosts_.end()) return;
    prefixes_.remove(source_prefix(found->second.source.ip));
    hosts_.erase(found);
}

std::vector<std::uint64_t> RendezvousTable::prune_expired(Instant now) {
    std::vector<std::uint64_t> gone;
    for (const auto& [connection_id, entry] : hosts_) {
        if (entry.expires <= now) gone.push_back(connection_id);
    }
    for (const std::uint64_t connection_id : gone) remove(connection_id);
    return gone;
}

}  // namespace quillomar::pop
