#pragma once

#include <cstdint>
#include <deque>
#include <vector>

#include "base/clock.h"
#include "protocol/video_assembly.h"

namespace quillomar::client {

struct HeldFrame {
    protocol::AssembledVideoFrame frame;
    std::uint64_t arrived_us = 0;  ///< our own clock, since the Unix epoch
};

/// What a step of the gate led to.
struct GateOutcome {
    std::size_t dropped = 0;  ///< stale, doubled or older than a keyframe
    std::size_t flushed = 0;  ///< lost because the gate gave up on a gap
    bool keyframe_needed = false;
    bool held = false;
};

/// Releases encoded frames in the order in which they build on each other, whatever their codec. The network
/// completes them in any order, and every decoder shows garbage from the first one that it misses.
class ReferenceOrderGate {
 public:
    GateOutcome offer(HeldFrame frame, Instant now, bool over_tcp_relay);
    /// While the gate holds frames: gives up on gaps that won't close. `in_progress`: the ids of the frames
    /// that are still being put together, ascending.
    GateOutcome poll(Instant now, const std::vector<std::uint64_t>& in_progress);
    GateOutcome give_up_now();

    /// True when it neither holds frames back nor has released ones.
    bool empty() const { return ready_.empty(); }

    /// The frames to be decoded, in their order: look at the next, then drop it once it is on its way.
    std::size_t ready_count() const { return ready_.size(); }
    HeldFrame& next_ready() { return ready_.front(); }
    void drop_next_ready() { ready_.pop_front(); }

 private:
    std::deque<HeldFrame> ready_;
};

}  // namespace quillomar::client
