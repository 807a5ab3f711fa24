#include "host/link/redundancy_policy.h"

#include <algorithm>
#include <cmath>

namespace quillomar::host {
namespace {

constexpr int kMaxCopies = 3;
/// Maximum size of a load that is sent twice while the bandwidth is unknown.
constexpr std::size_t kMaxPacketsToCopy = 8;
/// Data and copies together use up to three quarters of the bandwidth, on average over kAveragingTime.
constexpr std::uint64_t kMaxQuarters = 3;
constexpr Duration kAveragingTime = 500ms;
constexpr Duration kUnnoticedDelay = 30ms;
/// If sending takes this long, copies delay video frames noticeably.
constexpr Duration kNoticeableTime = 50ms;

}  // namespace

int RedundancyPolicy::copies_to_send(const Load& load, std::uint64_t sent_bytes,
                                     const BandwidthEstimator& bandwidth, Instant now) const {
    if (!bandwidth.known()) return load.packets <= kMaxPacketsToCopy ? 2 : 1;
    if (schedule_.next_due() - now > kAveragingTime) return 1;
    const Duration harm = load.delay_if_lost - kUnnoticedDelay;
    // Small loads fit between two video frames, while large ones delay the next frame.
    const std::chrono::duration<double> takes(static_cast<double>(load.bytes) /
                                              static_cast<double>(bandwidth.bytes_per_second()));
    const auto cost = takes * (takes / kNoticeableTime);
    for (int times = 1; times < kMaxCopies; ++times) {
        const double any_lost =
            std::min(static_cast<double>(load.packets) * std::pow(bandwidth.usual_loss(), times), 1.0);
        // There must still be enough bandwidth for the next video frame.
        const bool room = bandwidth.available_bytes(sent_bytes + times * load.bytes, now) >= 2 * load.bytes;
        if (!room || cost >= harm * any_lost) return times;
    }
    return kMaxCopies;
}

void RedundancyPolicy::sent(std::uint64_t bytes, const BandwidthEstimator& bandwidth, Instant now) {
    schedule_.sent(bytes, now, bandwidth.bytes_per_second() * kMaxQuarters / 4);
}

}  // namespace quillomar::host
