#pragma once

#include "host/link/bandwidth_estimator.h"
#include "host/link/pacing_schedule.h"

namespace quillomar::host {

/// Decides how many copies of time-critical data to send. Lost video can be requested again, but if the round
/// trip is long, the picture freezes until it arrives. Lost audio can't be requested again at all. On a path
/// that loses packets regularly, such data is therefore sent up to three times, if there is enough bandwidth.
class RedundancyPolicy {
 public:
    /// Data that is useless unless all of it arrives.
    struct Load {
        std::uint64_t bytes;
        std::size_t packets;
        Duration delay_if_lost;
    };

    /// Returns how often to send the load, including the first time. `sent_bytes` is the number of bytes that
    /// the session has sent so far.
    int copies_to_send(const Load& load, std::uint64_t sent_bytes, const BandwidthEstimator& bandwidth,
                       Instant now) const;
    /// Records all sent data, including copies.
    void sent(std::uint64_t bytes, const BandwidthEstimator& bandwidth, Instant now);

 private:
    /// Its due time is in the future if too many copies were sent.
    PacingSchedule schedule_{Instant()};
};

}  // namespace quillomar::host
