#pragma once

#include <atomic>
#include <map>
#include <queue>
#include <random>

#include "base/testing/bulk_download.h"
#include "base/thread.h"
#include "base/udp_socket.h"

namespace quillomar::e2e {

/// Network faults that affect each datagram, in both directions. Probabilities are between 0 and 1.
struct NetworkFaults {
    double loss = 0;
    double duplicates = 0;
    Duration delay{};
    Duration jitter{};  ///< additional random delay, which can reorder datagrams
    /// Probability that forged datagrams follow, from the correct and from other addresses.
    double forgeries = 0;
    std::uint32_t kbps = 0;  ///< bandwidth in each direction; 0 for no limit
    Duration queue{};        ///< maximum time in the queue; longer waits lose the datagram
    bool download = false;   ///< simulates a TCP download that shares the path to the controllers
};

/// A proxy between controllers and a host that injects network faults.
class FaultInjectionProxy {
 public:
    FaultInjectionProxy(const std::string& host, const NetworkFaults& faults);
    ~FaultInjectionProxy();

    /// Returns the address at which controllers reach the host.
    std::string address() const { return front_->local_address()->text(); }
    /// Changes the bandwidth.
    void set_bandwidth(std::uint32_t kbps) { kbps_ = kbps; }
    /// Returns how many bytes the download has received so far.
    std::uint64_t downloaded_bytes() const { return downloaded_bytes_; }

 private:
    using Socket = std::shared_ptr<base::UdpSocket>;
    struct Datagram {
        Instant due;
        Socket from;
        base::SocketAddress to;
        Bytes bytes;
        // The earliest one has the highest priority.
        bool operator<(const Datagram& other) const { return due > other.due; }
    };

    void run();
    void forward(const Socket& from, const base::SocketAddress& to, ByteView datagram);
    void forge(const Socket& from, const base::SocketAddress& to, ByteView datagram);
    void send_due(Instant now);
    bool happens(double chance) { return std::uniform_real_distribution<>()(random_) < chance; }

    const base::SocketAddress host_;
    const NetworkFaults faults_;
    std::atomic<std::uint32_t> kbps_{faults_.kbps};
    std::atomic<std::uint64_t> downloaded_bytes_ = 0;
    testing::Bottleneck to_host_{1, faults_.queue}, to_controllers_{1, faults_.queue};
    testing::BulkDownload download_{2 * faults_.delay + Duration(20ms), base::monotonic_now()};
    const Socket front_;
    const Socket forging_socket_;
    std::map<base::SocketAddress, Socket> towards_host_;  ///< one socket per controller
    std::priority_queue<Datagram> in_flight_;
    std::mt19937 random_;
    base::Waker stop_;
    base::Thread thread_;
};

}  // namespace quillomar::e2e
