#pragma once

#include <array>
#include <deque>
#include <random>

#include "base/bytes.h"
#include "base/guarded.h"
#include "base/poll.h"
#include "base/testing/bottleneck.h"
#include "base/thread.h"
#include "small_internet.h"

namespace quillomar::e2e {

/// A link between two networks with a configurable delay, loss and bandwidth. Requires root and /dev/net/tun.
class LongRoad {
 public:
    struct Manner {
        Duration one_way{};
        double loss = 0;  ///< probability that a packet is lost, between 0 and 1
        /// Bandwidth in each direction, with a queue of half a second; 0 for no limit.
        std::uint32_t kbps = 0;
    };

    LongRoad(const Network& network, const std::string& link, const Network& other,
             const std::string& other_link);
    ~LongRoad();

    /// Applies to packets that are sent after this call.
    void behave(const Manner& manner) { manner_.set(manner); }

 private:
    struct Packet {
        Instant due;
        Bytes bytes;
    };
    struct Direction {
        base::FileDescriptor from;  ///< also the destination of the other direction
        std::deque<Packet> on_the_way = {};
        testing::Bottleneck bottleneck{1, 500ms};
    };

    void run();
    void take(Direction& way, const Manner& manner, ByteView packet);

    base::Guarded<Manner> manner_;
    std::array<Direction, 2> ways_;
    std::mt19937 random_;
    base::Waker stop_;
    base::Thread thread_;
};

}  // namespace quillomar::e2e
