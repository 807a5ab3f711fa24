#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "base/udp_socket.h"

namespace quillomar::load {

constexpr std::size_t kDatagramSize = 1200;

/// How the datagrams of several sessions follow each other.
struct Pattern {
    std::string_view name;
    std::size_t sessions;
    std::size_t at_once;  ///< from one session, as a host sends a picture; then it is the next one's turn
    std::size_t per_second = 0;  ///< evenly spread; 0 for more than any server can take
};

/// Datagrams that go through a server, again and again.
struct Flow {
    Pattern pattern;
    struct Lane {
        std::shared_ptr<const base::UdpSocket> from;
        base::SocketAddress server;
        Bytes datagram;
    };
    std::vector<Lane> lanes = {};
    std::vector<std::shared_ptr<const base::UdpSocket>> ends = {};  ///< where they come out
};

struct Throughput {
    double per_second = 0;
    double per_processor_second = 0;  ///< of the server's; this tells how fast it is on a busy machine too
};

/// Looks at a growing number for a few seconds. `processor_time` is the server's.
Throughput sample(const std::atomic<std::uint64_t>& counted, const std::function<Duration()>& processor_time);

/// Sends as the pattern says, and counts what comes out.
Throughput measure(const Flow& flow, const std::function<Duration()>& processor_time);

}  // namespace quillomar::load
