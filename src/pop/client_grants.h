#pragma once

#include <unordered_map>

#include "base/guarded.h"
#include "pop/keyed_hash.h"

namespace quillomar::pop {

/// Controllers that a rendezvous answer has just sent to a host, by connection id and address: for 15 seconds
/// each of them has shown that it receives where it says, and may come over TCP.
class ClientGrants {
 public:
    static constexpr Duration kLifetime = 15s;
    static constexpr std::size_t kMost = 8192;
    static constexpr std::uint64_t kAnyHost = 0;  ///< for controllers that haven't asked for one yet

    /// A full table forgets what has run out, or at least the oldest.
    void record(std::uint64_t connection_id, const base::IpAddress& client, Instant now);
    bool has(std::uint64_t connection_id, const base::IpAddress& client, Instant now) const;

 private:
    using Key = std::pair<std::uint64_t, base::IpAddress>;

    base::Guarded<std::unordered_map<Key, Instant, KeyedHash>> grants_;
};

}  // namespace quillomar::pop
