#pragma once

#include <atomic>
#include <map>
#include <queue>
#include <random>

#include "base/testing/bulk_download.h"
#include "base/thread.h"
#include "base/udp_socket.h"

namespace quillomar::e2e {

/// What a bad network does to each datagram, either way. Chances are between 0 and 1.
struct Spoiling {
    double loss = 0;
    double duplicates = 0;
    Duration delay{};
    Duration jitter{};       ///< more delay, another for each datagram: they overtake each other
    double forgeries = 0;    ///< that senseless datagrams follow, from the right addresses and from strangers
    std::uint32_t kbps = 0;  ///< what each direction carries; 0: anything
    Duration queue{};        ///< how long a datagram may wait for its turn; it is lost otherwise
    bool download = false;   ///< by TCP, which shares the way to the controllers
};

/// Stands between controllers and a host, and spoils what they say to each other.
class SpoilingProxy {
 public:
    SpoilingProxy(const std::string& host, const Spoiling& spoiling);
    ~SpoilingProxy();

    /// Where controllers find the host.
    std::string address() const { return front_->local_address()->text(); }
    /// Another rate from now on.
    void carry(std::uint32_t kbps) { kbps_ = kbps; }
    /// What the download has got so far.
    std::uint64_t downloaded_bytes() const { return downloaded_bytes_; }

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
    std::atomic<std::uint32_t> kbps_{spoiling_.kbps};
    std::atomic<std::uint64_t> downloaded_bytes_ = 0;
    testing::Bottleneck to_host_{1, spoiling_.queue}, to_controllers_{1, spoiling_.queue};
    testing::BulkDownload download_{2 * spoiling_.delay + Duration(20ms), base::monotonic_now()};
    const Socket front_;
    const Socket stranger_;
    std::map<base::SocketAddress, Socket> towards_host_;  ///< one for each controller
    std::priority_queue<Datagram> on_the_way_;
    std::mt19937 random_;
    base::Waker stop_;
    base::Thread thread_;
};

}  // namespace quillomar::e2e
