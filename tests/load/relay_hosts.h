#pragma once

#include <deque>

#include "base/thread.h"
#include "flow.h"
#include "pop/testing/fake_host.h"

namespace quillomar::load {

constexpr const char* kRegion = "TEST";

/// Sends the relay registrations that nobody has signed, from many addresses, for as long as the thread
/// lives.
base::Thread flood_with_forgeries(const base::SocketAddress& relay);

/// Many hosts that are registered at a relay, and kept alive for as long as the object lives.
class RelayHosts {
 public:
    explicit RelayHosts(const base::SocketAddress& relay);

    /// Registers more hosts until there are so many; gives how long that took.
    Duration grow_to(std::size_t count);
    /// Sessions of controllers with some of the hosts, with the hosts' pictures on their way.
    Flow connect(const Pattern& pattern) const;

 private:
    struct Seat {
        std::shared_ptr<const base::UdpSocket> socket;
        base::SocketAddress address;
    };
    const Seat& seat_of(std::size_t host) const { return seats_[host % seats_.size()]; }
    void keep_alive(const std::stop_token& stop);

    base::SocketAddress relay_;
    std::vector<Seat> seats_;  // several hosts share one: the relay tells them apart by their ids
    std::deque<testing::FakeHost> hosts_;
    std::atomic<std::size_t> registered_ = 0;
    base::Thread keepalives_;
};

}  // namespace quillomar::load
