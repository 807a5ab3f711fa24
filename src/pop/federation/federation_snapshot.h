#pragma once

#include <deque>
#include <span>

#include "base/udp_socket.h"
#include "pop/federation/fed_registry.h"
#include "pop/federation_settings.h"

namespace quillomar::pop {

/// Tells the other relays which hosts are registered here, again and again, since datagrams get lost: new
/// ones at once, then every host in turn. Many hosts are spread over time, so that neither side chokes on
/// them.
class FederationSnapshot {
 public:
    /// The host is new, or has moved here.
    void put_first(std::uint64_t connection_id) { due_.push_front(connection_id); }

    /// Sends what is due, to each relay. One that can't be reached is logged and costs the others nothing.
    void send(const base::UdpSocket& socket, const FedRegistry& registry,
              std::span<const FederationPeer> peers, const std::string& region, Instant now);

 private:
    std::deque<std::uint64_t> due_;
    std::optional<Instant> sent_;
    Instant next_round_{};
};

}  // namespace quillomar::pop
