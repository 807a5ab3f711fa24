#include "host/link/spare_copies.h"

#include <algorithm>
#include <cmath>

namespace quillomar::host {
namespace {

constexpr int kMostTimes = 3;
constexpr std::size_t kFew = 8;  // packets up to which one copy is sent before the bandwidth is known
/// Data and copies together use up to three quarters of the bandwidth, on average over kSomeTime.
constexpr std::uint64_t kQuarters = 3;
constexpr Duration kSomeTime = 500ms;
constexpr Duration kUnnoticed = 30ms;
constexpr Duration kLong = 50ms;  // sending time from which copies delay video frames noticeably

}  // namespace

int SpareCopies::times_worth(const Load& load, std::uint64_t sent_bytes, const RoadEstimate& road,
                             Instant now) const {
    if (!road.known()) return load.packets <= kFew ? 2 : 1;
    if (schedule_.due() - now > kSomeTime) return 1;
    const Duration harm = load.delay_if_lost - kUnnoticed;
    // Small loads fit between two video frames, while large ones delay the next frame.
    const std::chrono::duration<double> takes(static_cast<double>(load.bytes) /
                                              static_cast<double>(road.bytes_per_second()));
    const auto cost = takes * (takes / kLong);
    for (int times = 1; times < kMostTimes; ++times) {
        const double any_lost =
            std::min(static_cast<double>(load.packets) * std::pow(road.usual_loss(), times), 1.0);
        // There must still be room for the next video frame.
        const bool room = road.room(sent_bytes + times * load.bytes, now) >= 2 * load.bytes;
        if (!room || cost >= harm * any_lost) return times;
    }
    return kMostTimes;
}

void SpareCopies::sent(std::uint64_t bytes, const RoadEstimate& road, Instant now) {
    schedule_.sent(bytes, now, road.bytes_per_second() * kQuarters / 4);
}

}  // namespace quillomar::host
