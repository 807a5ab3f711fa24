#pragma once

#include <optional>
#include <unordered_map>
#include <vector>

#include "base/debug_form.h"
#include "pop/keyed_hash.h"
#include "pop/token_bucket.h"

namespace quillomar::pop {

/// The part of an address that one customer of the internet has: /24 of IPv4, /48 of IPv6.
std::uint64_t source_prefix(const base::IpAddress& source);

/// How many things each prefix has.
class PrefixCounts {
 public:
    void add(std::uint64_t prefix) { ++counts_[prefix]; }
    void remove(std::uint64_t prefix);
    std::size_t of(std::uint64_t prefix) const;

 private:
    std::unordered_map<std::uint64_t, std::size_t, KeyedHash> counts_;
};

enum class RendezvousRefusal { TableFull, PrefixFull, RateLimited };
DEBUG_ENUM(RendezvousRefusal, TableFull, PrefixFull, RateLimited)

/// Hosts that proved their address but aren't admitted by their account: controllers may look for them, and
/// the relay carries nothing for them. Nobody vouches for them, so there are few.
class RendezvousTable {
 public:
    /// `growth`: how many times the usual number of hosts the relay takes.
    explicit RendezvousTable(Instant now, double growth = 1);

    /// Nothing when the host is in.
    std::optional<RendezvousRefusal> admit(std::uint64_t connection_id, const base::SocketAddress& source,
                                           Instant now);
    /// Where the host registered from.
    std::optional<base::SocketAddress> find(std::uint64_t connection_id) const;
    void remove(std::uint64_t connection_id);
    std::vector<std::uint64_t> prune_expired(Instant now);

 private:
    struct Entry {
        base::SocketAddress source;
        Instant expires;
    };
    const std::size_t most_hosts_;
    const std::size_t at_ease_;  // with no more than that in it, newcomers aren't held back
    std::unordered_map<std::uint64_t, Entry, KeyedHash> hosts_;
    PrefixCounts prefixes_;
    TokenBucket newcomers_;
};

}  // namespace quillomar::pop
