#pragma once

#include "base/guarded.h"
#include "base/socket_address.h"
#include "pop/recent_events.h"

namespace quillomar::pop {

/// Remembers for 15 seconds which controllers a rendezvous answer has just sent to a host, by connection id
/// and address. These controllers have proved that they receive data at their address, and may connect over
/// TCP.
class ClientGrants {
 public:
    static constexpr std::uint64_t kAnyHost = 0;  ///< for controllers that haven't requested a host yet

    void record(std::uint64_t connection_id, const base::IpAddress& client, Instant now) {
        grants_.change([&](auto& grants) { grants.record({connection_id, client}, now); });
    }
    bool has(std::uint64_t connection_id, const base::IpAddress& client, Instant now) const {
        return grants_.read([&](const auto& grants) { return grants.has({connection_id, client}, now); });
    }

 private:
    using Grants = RecentEvents<std::pair<std::uint64_t, base::IpAddress>>;

    base::Guarded<Grants> grants_{Grants(15s, 8192)};
};

}  // namespace quillomar::pop
