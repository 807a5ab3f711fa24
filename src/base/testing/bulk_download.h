#pragma once

#include <queue>

#include "base/testing/bottleneck.h"

namespace quillomar::testing {

/// Simulates another user's TCP download through the same bottleneck. It increases its rate until packets are
/// lost.
class BulkDownload {
 public:
    BulkDownload(Duration round_trip, Instant now) : round_trip_(round_trip), slowed_down_at_(now) {}

    /// Sends all data that the acknowledgements up to now allow.
    void run(Bottleneck& bottleneck, Instant now) {
        for (; !in_flight_.empty() && in_flight_.top().at <= now; in_flight_.pop()) {
            if (in_flight_.top().arrived) {
                ++arrived_;
                window_ += window_ < slow_start_until_ ? 1 : 1 / window_;
            } else if (in_flight_.top().at - slowed_down_at_ > 2 * round_trip_) {
                slowed_down_at_ = in_flight_.top().at;
                slow_start_until_ = window_ = std::max(window_ * 0.7, 2.0);
            }
        }
        while (static_cast<double>(in_flight_.size()) < window_) {
            const Duration queue = bottleneck.queue(now);
            const auto passed = bottleneck.pass(kSegment, now);
            in_flight_.push({passed.value_or(now + queue) + round_trip_, passed.has_value()});
        }
    }
    std::uint64_t bytes() const { return arrived_ * kSegment; }

 private:
    static constexpr std::size_t kSegment = 1500;
    struct Segment {
        Instant at;  ///< time at which the sender learns the result
        bool arrived;
        bool operator<(const Segment& other) const { return at > other.at; }  // earliest first
    };

    Duration round_trip_;
    Instant slowed_down_at_;
    double window_ = 10;
    double slow_start_until_ = 1e9;
    std::uint64_t arrived_ = 0;
    std::priority_queue<Segment> in_flight_;
};

}  // namespace quillomar::testing
