#pragma once

#include <algorithm>
#include <cstdint>

#include "base/clock.h"

namespace quillomar::host {

/// Schedules packets so that they leave at a given rate. Not thread-safe.
class PacingSchedule {
 public:
    explicit PacingSchedule(Instant start) : due_(start) {}

    /// Returns true if the next packet must wait until next_due(). Packets may leave up to 1 ms early, so
    /// that several can be sent together.
    bool must_wait(Instant now) const { return due_ - now > kAhead; }
    Instant next_due() const { return due_; }
    /// Records a sent packet and schedules the next one. After a delay, packets are not sent faster to catch
    /// up.
    void sent(std::uint64_t bytes, Instant now, std::uint64_t bytes_per_second) {
        due_ = std::max(due_, now) + Duration(bytes * 1'000'000'000 / bytes_per_second);
    }

 private:
    static constexpr Duration kAhead = 1ms;
    Instant due_;
};

}  // namespace quillomar::host
