#pragma once

#include "host/link/pacing_schedule.h"
#include "host/link/road_estimate.h"

namespace quillomar::host {

/// Says how often to send what can't wait. What gets lost can be asked for, but on a long road that takes its
/// time, and the picture stands still meanwhile; sound can't be asked for at all. So where things get lost
/// again and again, they go out up to three times, as far as the road has room for it.
class SpareCopies {
 public:
    /// What is of no use unless all of it arrives.
    struct Load {
        std::uint64_t bytes;
        std::size_t packets;
        Duration delay_if_lost;
    };

    /// `sent_bytes`: by the session, until now.
    int times_worth(const Load& load, std::uint64_t sent_bytes, const RoadEstimate& road, Instant now) const;
    /// Notes all that goes out, copies and what they are copies of.
    void sent(std::uint64_t bytes, const RoadEstimate& road, Instant now);

 private:
    PacingSchedule schedule_{Instant()};  ///< of all that was sent, at the speed up to which there is room
};

}  // namespace quillomar::host
