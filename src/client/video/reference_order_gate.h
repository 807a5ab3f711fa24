#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <vector>

#include "base/clock.h"
#include "protocol/video/video_assembly.h"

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
    /// that are still being put together, ascending. A frame that was lost whole gets the time to come again.
    GateOutcome poll(Instant now, const std::vector<std::uint64_t>& in_progress, Duration round_trip);
    /// Drops every frame; the next one to come out is a keyframe.
    GateOutcome give_up_now();

    /// True when it neither holds frames back nor has released ones.
    bool empty() const { return waiting_.empty() && ready_.empty(); }

    /// The frames to be decoded, in their order: look at the next, then drop it once it is on its way.
    std::size_t ready_count() const { return ready_.size(); }
    HeldFrame& next_ready() { return ready_.front(); }
    void drop_next_ready();

 private:
    bool can_follow(const protocol::AssembledVideoFrame& frame) const;
    void release(HeldFrame frame);
    void drain_waiting(Instant now);
    bool gap_is_filling(const std::vector<std::uint64_t>& in_progress) const;
    bool holds_too_much(Instant now) const;

    std::optional<std::uint64_t> anchor_;  ///< the keyframe that the released frames build on
    std::optional<std::uint64_t> last_released_;
    std::deque<HeldFrame> ready_;
    std::map<std::uint64_t, HeldFrame> waiting_;  ///< by id; never keyframes
    std::size_t bytes_held_ = 0;                  ///< in both
    std::optional<Instant> waiting_since_;
    std::optional<Instant> gap_since_;  ///< nothing of the missing frames is on its way since then
};

}  // namespace quillomar::client
