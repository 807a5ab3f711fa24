#pragma once

#include <list>
#include <optional>
#include <set>
#include <unordered_map>
#include <vector>

#include "base/clock.h"
#include "pop/keyed_hash.h"
#include "pop/source_prefix.h"

namespace quillomar::pop {

/// Hosts that have proved their address but aren't admitted by their account. Controllers can request their
/// addresses, but the relay forwards no frames for them. Since anyone can forge such hosts, the table is
/// small. If it is full, the network with the most entries loses the host that has been silent for the
/// longest time, so that forged hosts can't lock out others.
class RendezvousTable {
 public:
    /// `growth` is the relay's capacity relative to the default number of hosts.
    explicit RendezvousTable(double growth = 1);

    /// Adds a host, or updates its address. Returns the host that was removed to make room, if any.
    std::optional<std::uint64_t> enter(std::uint64_t connection_id, const base::SocketAddress& source,
                                       Instant now);
    /// Returns the address from which the host has registered.
    std::optional<base::SocketAddress> find(std::uint64_t connection_id) const;
    void remove(std::uint64_t connection_id);
    std::vector<std::uint64_t> prune_expired(Instant now);

 private:
    using Network = std::list<std::uint64_t>;  // ordered by their last registration, oldest first
    struct Entry {
        base::SocketAddress source;
        Instant expires;
        Network::iterator place;
    };

    void resize(std::uint64_t prefix, std::size_t before, std::size_t now);

    const std::size_t max_hosts_;
    std::unordered_map<std::uint64_t, Entry, KeyedHash> hosts_;
    std::unordered_map<std::uint64_t, Network, KeyedHash> networks_;  // by prefix
    // the prefixes, ordered by their number of hosts
    std::set<std::pair<std::size_t, std::uint64_t>> by_size_;
};

}  // namespace quillomar::pop
