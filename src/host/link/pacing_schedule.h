#pragma once

#include <algorithm>
#include <cstdint>

#include "base/clock.h"

namespace quillomar::host {

/// When packets are due that keep to a speed.
class PacingSchedule {
 public:
    explicit PacingSchedule(Instant start) : due_(start) {}

    /// Whether the next packet must wait until due(). Up to a millisecond's worth may go ahead together.
    bool must_wait(Instant now) const { return due_ - now > kAhead; }
    Instant due() const { return due_; }
    /// Who is late doesn't catch up.
    void sent(std::uint64_t bytes, Instant now, std::uint64_t bytes_per_second) {
        due_ = std::max(due_, now) + Duration(bytes * 1'000'000'000 / bytes_per_second);
    }

 private:
    static constexpr Duration kAhead = 1ms;
    Instant due_;
};

}  // namespace quillomar::host
