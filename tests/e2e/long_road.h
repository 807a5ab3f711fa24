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

/// A cable from one network to another that takes its time. Needs root, and /dev/net/tun.
class LongRoad {
 public:
    struct Manner {
        Duration one_way{};
        double loss = 0;         ///< of each packet, a chance between 0 and 1
        std::uint32_t kbps = 0;  ///< that it carries each way, with half a second of queue; 0: anything
    };

    LongRoad(const Network& network, const std::string& link, const Network& other,
             const std::string& other_link);
    ~LongRoad();

    /// For what is sent from now on.
    void behave(const Manner& manner) { manner_.set(manner); }

 private:
    struct Packet {
        Instant due;
        Bytes bytes;
    };
    struct Direction {
        base::FileDescriptor from;  ///< which is the other direction's end, too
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
