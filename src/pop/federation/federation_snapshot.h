#pragma once

#include <set>
#include <span>

#include "base/udp_socket.h"
#include "pop/federation/fed_registry.h"
#include "pop/federation_settings.h"

namespace quillomar::pop {

/// Tells the other relays which hosts are registered here, again and again, since datagrams get lost: new
/// ones at once, then one after the other in turn. So many hosts are no burst for either side.
class FederationSnapshot {
 public:
    explicit FederationSnapshot(std::string region) : region_(std::move(region)) {}

    /// The host is registered here, as its record says.
    void add(std::uint64_t connection_id);

    /// Sends what is due to each relay, once a second. One that can't be reached is logged and costs the
    /// others nothing.
    void send(const base::UdpSocket& socket, const FedRegistry& registry,
              std::span<const FederationPeer> peers);

 private:
    std::vector<std::string> next_lines(const FedRegistry& registry);

    const std::string region_;
    std::set<std::uint64_t> hosts_;
    std::vector<std::uint64_t> new_hosts_;
    std::uint64_t last_told_ = 0;
};

}  // namespace quillomar::pop
