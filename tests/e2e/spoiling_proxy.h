#pragma once

#include <map>
#include <queue>
#include <random>

#include "base/thread.h"
#include "base/udp_socket.h"

namespace quillomar::e2e {

/// What a bad network does to each datagram, either way. Chances are between 0 and 1.
struct Spoiling {
    double loss = 0;
    double duplicates = 0;
    Duration delay{};
    Duration jitter{};     ///< more delay, another for each datagram: they overtake each other
    double forgeries = 0;  ///< that senseless datagrams follow, from the right addresses and from strangers
};

/// Stands between controllers and a host, and spoils what they say to each other.
class SpoilingProxy {
 public:
    SpoilingProxy(const std::string& host, const Spoiling& spoiling);
    ~SpoilingProxy();

    /// Where controllers find the host.
    std::string address() const { return front_->local_address()->text(); }

 private:
    using Socket = std::shared_ptr<base::UdpSocket>;
    struct Datagram {
        Instant due;
        Socket from;
        base::SocketAddress to;
        Bytes bytes;
        bool operator<(const Datagram& other) const { return due > other.due; }  // the soonest first
    };

    void run();
    void take(const Socket& from, const base::SocketAddress& to, ByteView datagram);
    void forge(const Socket& from, const base::SocketAddress& to, ByteView datagram);
    void send_due(Instant now);
    bool happens(double chance) { return std::uniform_real_distribution<>()(random_) < chance; }

    const base::SocketAddress host_;
    const Spoiling spoiling_;
    const Socket front_;
    const Socket stranger_;
    std::map<base::SocketAddress, Socket> towards_host_;  ///< one for each controller
    std::priority_queue<Datagram> on_the_way_;
    std::mt19937 random_;
    base::Waker stop_;
    base::Thread thread_;
};

}  // namespace quillomar::e2e
