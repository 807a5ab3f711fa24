#include "pop/server/rendezvous_table.h"

namespace quillomar::pop {
namespace {

constexpr double kMaxHosts = 1024;
constexpr Duration kLifetime = 180s;

}  // namespace

RendezvousTable::RendezvousTable(double growth) : max_hosts_(static_cast<std::size_t>(kMaxHosts * growth)) {}

std::optional<std::uint64_t> RendezvousTable::enter(std::uint64_t connection_id,
                                                    const base::SocketAddress& source, Instant now) {
    remove(connection_id);
    std::optional<std::uint64_t> gone;
    if (hosts_.size() >= max_hosts_) {
        gone = networks_.at(by_size_.rbegin()->second).front();
        remove(*gone);
    }
    const std::uint64_t prefix = source_prefix(source.ip);
    Network& network = networks_[prefix];
    resize(prefix, network.size(), network.size() + 1);
    hosts_.emplace(connection_id,
                   Entry{source, now + kLifetime, network.insert(network.end(), connection_id)});
    return gone;
}

void RendezvousTable::resize(std::uint64_t prefix, std::size_t before, std::size_t now) {
    by_size_.erase({before, prefix});
    if (now > 0) by_size_.insert({now, prefix});
}

std::optional<base::SocketAddress> RendezvousTable::find(std::uint64_t connection_id) const {
    const auto found = hosts_.find(connection_id);
    return found == hosts_.end() ? std::nullopt : std::optional(found->second.source);
}

void RendezvousTable::remove(std::uint64_t connection_id) {
    const auto found = hosts_.find(connection_id);
    if (found == hosts_.end()) return;
    const std::uint64_t prefix = source_prefix(found->second.source.ip);
    Network& network = networks_.at(prefix);
    resize(prefix, network.size(), network.size() - 1);
    network.erase(found->second.place);
    if (network.empty()) networks_.erase(prefix);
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
