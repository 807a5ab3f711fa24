#pragma once

#include <set>
#include <span>

#include "base/udp_socket.h"
#include "pop/federation/fed_registry.h"
#include "pop/federation_settings.h"

namespace quillomar::pop {

/// Reports the hosts of this relay to the other relays repeatedly, because datagrams get lost and records
/// expire. New hosts take precedence. Limits the number of datagrams per second.
class FederationSnapshot {
 public:
    explicit FederationSnapshot(std::string region) : region_(std::move(region)) {}

    /// Adds a host that is registered at this relay.
    void add(std::uint64_t connection_id);

    /// Sends the next records to each relay. Call it once per second. Logs relays that can't be reached, and
    /// continues with the others.
    void send(const base::UdpSocket& socket, const FedRegistry& registry,
              std::span<const FederationPeer> peers);

 private:
    std::vector<std::string> next_lines(const FedRegistry& registry);

    const std::string region_;
    std::set<std::uint64_t> hosts_;
    std::vector<std::uint64_t> new_hosts_;
    std::uint64_t last_sent_ = 0;
};

}  // namespace quillomar::pop
