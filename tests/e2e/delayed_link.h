#pragma once

#include <array>
#include <deque>
#include <random>

#include "base/bytes.h"
#include "base/guarded.h"
#include "base/poll.h"
#include "base/testing/bottleneck.h"
#include "base/thread.h"
#include "simulated_internet.h"

namespace quillomar::e2e {

/// A link between two networks with a configurable delay, loss and bandwidth. Requires root and /dev/net/tun.
class DelayedLink {
 public:
    struct LinkProperties {
        Duration one_way{};
        double loss = 0;  ///< probability that a packet is lost, between 0 and 1
        /// Bandwidth in each direction, with a queue of half a second; 0 for no limit.
        std::uint32_t kbps = 0;
    };

    DelayedLink(const Network& network, const std::string& link, const Network& other,
                const std::string& other_link);
    ~DelayedLink();

    /// Applies to packets that are sent after this call.
    void set_properties(const LinkProperties& properties) { properties_.set(properties); }

 private:
    struct Packet {
        Instant due;
        Bytes bytes;
    };
    struct Direction {
        base::FileDescriptor from;  ///< also the destination of the other direction
        std::deque<Packet> in_flight = {};
        testing::Bottleneck bottleneck{1, 500ms};
    };

    void run();
    void forward(Direction& direction, const LinkProperties& properties, ByteView packet);

    base::Guarded<LinkProperties> properties_;
    std::array<Direction, 2> directions_;
    std::mt19937 random_;
    base::Waker stop_;
    base::Thread thread_;
};

}  // namespace quillomar::e2e
