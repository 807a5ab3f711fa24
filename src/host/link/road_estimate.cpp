#include "host/link/road_estimate.h"

#include <algorithm>
#include <utility>

namespace quillomar::host {
namespace {

constexpr std::uint64_t kLeastBytesPerSecond = 30'000;
constexpr std::uint64_t kMostBytesPerSecond = 24'000'000;

constexpr std::size_t kMostProbes = 100;
constexpr Duration kProbeAtRest = 1s;
constexpr Duration kProbeInUse = 100ms;
constexpr Duration kProbeAtFirst = 25ms;  // until the road is known
constexpr std::uint64_t kInUse = 4000;    // bytes since the last probe

/// What is sent before anything is known of the road: any road that can carry a session takes this at once.
constexpr std::uint64_t kFirstFlight = 48'000;
constexpr std::uint64_t kLeastFlight = 12'000;
constexpr std::uint64_t kTelling = 16'000;  // so many bytes say something about the road's speed

/// The least round trip is taken over twice this time, so that it follows when the way becomes longer.
constexpr Duration kPeriod = 10s;

constexpr Duration kShortQueue = 50ms;
constexpr Duration kLongQueue = 150ms;
constexpr Duration kSilence = 1s;
constexpr std::uint32_t kNoticeableLoss = 20;  // in thousandths; with a queue it means that the queue is full
constexpr std::uint32_t kHeavyLoss = 100;
constexpr std::uint64_t kPacket = 1400;

std::uint64_t rate(std::uint64_t bytes, Duration time) {
    return static_cast<std::uint64_t>(static_cast<double>(bytes) /
                                      std::chrono::duration<double>(time).count());
}
std::uint64_t bytes_in(std::uint64_t bytes_per_second, Duration time) {
    return static_cast<std::uint64_t>(static_cast<double>(bytes_per_second) *
                                      std::chrono::duration<double>(time).count());
}

}  // namespace

void RoadEstimate::probe_sent(std::uint64_t id, std::uint64_t sent_bytes, Instant now) {
    probes_.push_back({id, now, sent_bytes, confirmed_bytes_});
    if (probes_.size() > kMostProbes) probes_.pop_front();
    if (unanswered_for(now) >= kSilence + least_round_trip() && now - changed_at_ >= kSilence) {
        bytes_per_second_ = std::max(bytes_per_second_ / 2, kLeastBytesPerSecond);
        changed_at_ = now;
    }
}

Instant RoadEstimate::next_probe_at(std::uint64_t sent_bytes) const {
    if (probes_.empty()) return {};
    const Probe& last = probes_.back();
    const std::uint64_t sent_since = sent_bytes - last.sent_bytes;
    if (sent_since < kInUse) return last.sent_at + kProbeAtRest;
    // Files may be faster than all that is known of the road. Pictures would wait for it to be known.
    if (known_ && sent_since >= bytes_in(bytes_per_second_, kProbeInUse)) return last.sent_at;
    return last.sent_at + (known_ ? kProbeInUse : kProbeAtFirst);
}

Duration RoadEstimate::least_round_trip() const {
    const Duration least = std::min(lowest_.round_trip, lowest_before_.round_trip);
    return least == Duration::max() ? Duration::zero() : least;
}

void RoadEstimate::note_round_trip(Duration round_trip, Instant now) {
    if (now - lowest_.since >= kPeriod) lowest_before_ = std::exchange(lowest_, {.since = now});
    lowest_.round_trip = std::min(lowest_.round_trip, round_trip);
}

std::optional<Duration> RoadEstimate::answered(std::uint64_t id, std::uint32_t loss_permille, Instant now) {
    const auto found = std::ranges::find(probes_, id, &Probe::id);
    if (found == probes_.end() || found->answered_at) return std::nullopt;
    Probe& probe = *found;
    probe.answered_at = now;
    const Duration round_trip = std::max(now - probe.sent_at, Duration::zero());
    note_round_trip(round_trip, now);
    if (probe.sent_at < newest_answered_sent_at_) return round_trip;  // overtaken: it has nothing new to say

    const std::uint64_t sent_since = probe.sent_bytes - confirmed_bytes_;
    const Duration since = probe.sent_at - std::exchange(newest_answered_sent_at_, probe.sent_at);
    largest_flight_ = std::max(largest_flight_, probe.sent_bytes - probe.confirmed_bytes);
    confirmed_bytes_ = probe.sent_bytes;
    losses_.push_back({now, std::max<std::uint64_t>(sent_since, 1), loss_permille});
    while (now - losses_.front().at >= 1s) losses_.pop_front();
    queue_ = round_trip - least_round_trip();
    adapt(probe, queue_, sent_since, since);
    return round_trip;
}

/// The most that the road can have carried a second while the probe was on it; nothing when there was no
/// queue or too little in it to tell.
std::optional<std::uint64_t> RoadEstimate::most_that_passed(const Probe& probe, Duration queue) const {
    std::optional<std::uint64_t> most;
    const auto note = [&](std::uint64_t bytes, Duration time) {
        if (bytes >= kTelling) most = std::min(most.value_or(kMostBytesPerSecond), rate(bytes, time));
    };
    // What was ahead of it in the queue has passed in that time.
    if (queue >= 10ms) note(probe.sent_bytes - probe.confirmed_bytes, queue);
    // Two that were in the queue together: what was sent between them has passed between their answers.
    for (const Probe& earlier : probes_) {
        if (!earlier.answered_at || earlier.sent_at >= probe.sent_at) continue;
        const Duration between = *probe.answered_at - *earlier.answered_at;
        if (*earlier.answered_at - least_round_trip() < probe.sent_at || between < 40ms) continue;
        note(probe.sent_bytes - earlier.sent_bytes, between);
        break;
    }
    if (most) *most = *most * (1000 - loss_permille_since(changed_at_)) / 1000;
    return most;
}

void RoadEstimate::adapt(const Probe& probe, Duration queue, std::uint64_t sent_since, Duration since) {
    const std::uint32_t loss = loss_permille_since(changed_at_);
    const auto most = most_that_passed(probe, queue);
    std::uint64_t& speed = bytes_per_second_;
    if (!known_) {
        if (probe.sent_bytes - probe.confirmed_bytes < kTelling) return;
        known_ = true;
        changed_at_ = *probe.answered_at;
        speed = std::clamp(most.value_or(speed), kLeastBytesPerSecond, kFirstBytesPerSecond);
        return;
    }
    const bool full =
        queue >= kLongQueue || loss >= kHeavyLoss || (loss >= kNoticeableLoss && queue >= kShortQueue / 2);
    const bool used = sent_since >= bytes_in(speed, since) / 2;
    if (full) {
        // What was sent before the last step down says nothing about its effect. And who sends little hasn't
        // filled the road: others have, or the controller took its time.
        if (probe.sent_at < changed_at_ || !(most || used)) return;
        last_limit_ = std::min(speed, most.value_or(speed));
        speed = std::max({last_limit_ * 7 / 10, speed / 2, kLeastBytesPerSecond});
        steps_beyond_limit_ = 0;
        changed_at_ = *probe.answered_at;
        return;
    }
    if (!used) return;
    const Duration round_trip = *probe.answered_at - probe.sent_at;
    if (queue >= kShortQueue) {
        // Among others who fill the queue: as they do, a packet more for each round trip.
        steps_beyond_limit_ = 0;
        speed += rate(kPacket, round_trip) * since / std::max(since, round_trip);
    } else {
        // Fast up to where the road was full the last time, with care from there on, then fast again.
        const double most_growth =
            0.15 * std::min(1.0, 100 / std::chrono::duration<double, std::milli>(round_trip).count());
        const bool beyond = speed >= last_limit_ * 9 / 10;
        const double growth =
            beyond ? std::min(most_growth, 0.005 * (1 << std::min(steps_beyond_limit_++, 10))) : most_growth;
        speed += static_cast<std::uint64_t>(static_cast<double>(speed) * growth);
    }
    speed = std::min(speed, kMostBytesPerSecond);
}

std::uint64_t RoadEstimate::room(std::uint64_t sent_bytes, Instant now, Duration queue) const {
    const std::uint64_t under_way = sent_bytes - std::min(sent_bytes, confirmed_bytes_);
    // Twice what has come through at once so far, until that is as much as the road holds.
    const std::uint64_t holds = bytes_in(bytes_per_second_, least_round_trip() + queue);
    const std::uint64_t most =
        known_ ? std::max(std::min(holds, 2 * largest_flight_), kLeastFlight) : kFirstFlight;
    // Whoever doesn't answer, or isn't asked, gets something too.
    const bool silent = probes_.empty() || unanswered_for(now) >= kSilence + least_round_trip();
    if (under_way > most && silent) return kFirstFlight;
    // A road at the upper limit may carry far more, as files use it; only a queue would show that it is full.
    if (bytes_per_second_ == kMostBytesPerSecond && queueing(now) < kShortQueue) return most;
    return most - std::min(most, under_way);
}

Duration RoadEstimate::queueing(Instant now) const {
    return std::max(queue_, unanswered_for(now) - least_round_trip());
}

Duration RoadEstimate::unanswered_for(Instant now) const {
    for (const Probe& probe : probes_) {
        if (!probe.answered_at && probe.sent_at > newest_answered_sent_at_) {
            return std::max(now - probe.sent_at, Duration::zero());
        }
    }
    return Duration::zero();
}

std::uint32_t RoadEstimate::loss_permille() const { return loss_permille_since({}); }

std::uint32_t RoadEstimate::loss_permille_since(Instant start) const {
    std::uint64_t bytes = 0, lost = 0;
    for (const Loss& loss : losses_) {
        if (loss.at <= start) continue;
        bytes += loss.bytes;
        lost += loss.bytes * loss.permille;
    }
    return bytes == 0 ? 0 : static_cast<std::uint32_t>(lost / bytes);
}

}  // namespace quillomar::host
