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
    std::uint64_t arrived_us = 0;  ///< this computer's clock, since the Unix epoch
};

/// The result of a call to the gate.
struct GateOutcome {
    std::size_t dropped = 0;  ///< outdated, duplicate, or older than a keyframe
    std::size_t flushed = 0;  ///< dropped because a missing frame was given up
    bool keyframe_needed = false;
    bool held = false;
};

/// Puts encoded video frames back into decoding order. They can be completed in any order, but a decoder
/// produces garbage if a frame is missing that later ones refer to. Works for all codecs.
class ReferenceOrderGate {
 public:
    GateOutcome offer(HeldFrame frame, Instant now, bool over_tcp_relay);
    /// Gives up on missing frames that are unlikely to arrive, and drops all frames that wait for them.
    /// `in_progress` contains the ids of partly received frames, in ascending order. Frames that were lost
    /// completely get some time to arrive again.
    GateOutcome poll(Instant now, const std::vector<std::uint64_t>& in_progress, Duration round_trip);
    /// Drops all frames. The next released frame will be a keyframe.
    GateOutcome give_up_now();

    /// Returns true if no frames are waiting or ready.
    bool empty() const { return waiting_.empty() && ready_.empty(); }

    /// The frames that are ready for the decoder, in order. Call drop_next_ready() after passing on the next
    /// one.
    std::size_t ready_count() const { return ready_.size(); }
    HeldFrame& next_ready() { return ready_.front(); }
    void drop_next_ready();

 private:
    bool can_follow(const protocol::AssembledVideoFrame& frame) const;
    void release(HeldFrame frame);
    void drain_waiting(Instant now);
    bool gap_is_filling(const std::vector<std::uint64_t>& in_progress) const;
    bool holds_too_much(Instant now) const;

    std::optional<std::uint64_t> anchor_;  ///< keyframe to which the released frames refer
    std::optional<std::uint64_t> last_released_;
    std::deque<HeldFrame> ready_;
    std::map<std::uint64_t, HeldFrame> waiting_;  ///< by id; contains no keyframes
    std::size_t bytes_held_ = 0;                  ///< total size of the frames in both containers
    std::optional<Instant> waiting_since_;
    std::optional<Instant> gap_since_;  ///< since when no missing frame has been in progress
};

}  // namespace quillomar::client
