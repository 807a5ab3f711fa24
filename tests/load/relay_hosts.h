#pragma once

#include <deque>

#include "base/thread.h"
#include "flow.h"
#include "pop/testing/fake_host.h"

namespace quillomar::load {

constexpr const char* kRegion = "TEST";

/// Sends registrations with invalid signatures to the relay from many addresses, until the thread is
/// destroyed.
base::Thread flood_with_forgeries(const base::SocketAddress& relay);

/// Registers many hosts with a relay, and keeps them registered during the object's lifetime.
class RelayHosts {
 public:
    explicit RelayHosts(const base::SocketAddress& relay);

    /// Registers more hosts until there are `count`. Returns how long that took.
    Duration grow_to(std::size_t count);
    /// Starts sessions between controllers and some of the hosts. Returns a flow with the hosts' video.
    Flow connect(const Pattern& pattern) const;

 private:
    struct HostSocket {
        std::shared_ptr<const base::UdpSocket> socket;
        base::SocketAddress address;
    };
    const HostSocket& socket_of(std::size_t host) const { return host_sockets_[host % host_sockets_.size()]; }
    void keep_alive(const std::stop_token& stop);

    base::SocketAddress relay_;
    std::vector<HostSocket> host_sockets_;  // each is shared by several hosts
    std::deque<testing::FakeHost> hosts_;
    std::atomic<std::size_t> registered_ = 0;
    base::Thread keepalives_;
};

}  // namespace quillomar::load
