#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "base/udp_socket.h"

namespace quillomar::load {

constexpr std::size_t kDatagramSize = 1200;

/// The order in which the datagrams of several sessions are sent.
struct Pattern {
    std::string_view name;
    std::size_t sessions;
    /// Datagrams of one session before the next session's turn, like the packets of a video frame.
    std::size_t burst_size;
    std::size_t per_second = 0;  ///< evenly distributed; 0 for more than any server can handle
};

/// Datagrams that are sent through a server repeatedly.
struct Flow {
    Pattern pattern;
    struct Lane {
        std::shared_ptr<const base::UdpSocket> from;
        base::SocketAddress server;
        Bytes datagram;
    };
    std::vector<Lane> lanes = {};
    /// Sockets that receive them from the server.
    std::vector<std::shared_ptr<const base::UdpSocket>> ends = {};
};

struct Throughput {
    double per_second = 0;
    /// Per second of the server's processor time, which is comparable even on a busy machine.
    double per_processor_second = 0;
};

/// Measures how fast a counter grows for a few seconds. `processor_time` returns the server's.
Throughput sample(const std::atomic<std::uint64_t>& counted, const std::function<Duration()>& processor_time);

/// Sends datagrams in the flow's pattern, and counts those that arrive.
Throughput measure(const Flow& flow, const std::function<Duration()>& processor_time);

}  // namespace quillomar::load
