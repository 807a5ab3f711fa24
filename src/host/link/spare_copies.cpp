#include "host/link/spare_copies.h"

#include <algorithm>
#include <cmath>

namespace quillomar::host {
namespace {

constexpr int kMostTimes = 3;
constexpr std::size_t kFew = 8;  // packets that a road may get twice before anything is known of it
/// Over some time, copies leave a quarter of the road free.
constexpr std::uint64_t kQuarters = 3;
constexpr Duration kSomeTime = 500ms;
constexpr Duration kUnnoticed = 30ms;
constexpr Duration kLong = 50ms;  // for a picture to be on its way

}  // namespace

int SpareCopies::times_worth(const Load& load, std::uint64_t sent_bytes, const RoadEstimate& road,
                             Instant now) const {
    if (!road.known()) return load.packets <= kFew ? 2 : 1;
    if (schedule_.due() - now > kSomeTime) return 1;
    const Duration harm = load.delay_if_lost - kUnnoticed;
    // What is small finds its place between the pictures; what is large holds up the next one.
    const std::chrono::duration<double> takes(static_cast<double>(load.bytes) /
                                              static_cast<double>(road.bytes_per_second()));
    const auto cost = takes * (takes / kLong);
    for (int times = 1; times < kMostTimes; ++times) {
        const double any_lost =
            std::min(static_cast<double>(load.packets) * std::pow(road.usual_loss(), times), 1.0);
        // The next picture must still have room to be under way with it.
        const bool room = road.room(sent_bytes + times * load.bytes, now) >= 2 * load.bytes;
        if (!room || cost >= harm * any_lost) return times;
    }
    return kMostTimes;
}

void SpareCopies::sent(std::uint64_t bytes, const RoadEstimate& road, Instant now) {
    schedule_.sent(bytes, now, road.bytes_per_second() * kQuarters / 4);
}

}  // namespace quillomar::host
