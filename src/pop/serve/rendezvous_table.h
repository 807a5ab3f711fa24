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

/// Hosts that proved their address but aren't admitted by their account: controllers may look for them, and
/// the relay carries nothing for them. Nobody vouches for them, so there are few, and whoever makes them up
/// must not keep others out: in a full table the network that has the most loses the one that has been silent
/// for longest.
class RendezvousTable {
 public:
    /// `growth`: how many times the usual number of hosts the relay takes.
    explicit RendezvousTable(double growth = 1);

    /// Adds a host, or says where it is now. Gives the host that had to make room, if one had.
    std::optional<std::uint64_t> enter(std::uint64_t connection_id, const base::SocketAddress& source,
                                       Instant now);
    /// Where the host registered from.
    std::optional<base::SocketAddress> find(std::uint64_t connection_id) const;
    void remove(std::uint64_t connection_id);
    std::vector<std::uint64_t> prune_expired(Instant now);

 private:
    using Network = std::list<std::uint64_t>;  // whoever has been silent for longest comes first
    struct Entry {
        base::SocketAddress source;
        Instant expires;
        Network::iterator place;
    };

    void resize(std::uint64_t prefix, std::size_t before, std::size_t now);

    const std::size_t most_hosts_;
    std::unordered_map<std::uint64_t, Entry, KeyedHash> hosts_;
    std::unordered_map<std::uint64_t, Network, KeyedHash> networks_;  // by prefix
    std::set<std::pair<std::size_t, std::uint64_t>> by_size_;         // the same with their sizes
};

}  // namespace quillomar::pop
