#include "host/link/bandwidth_estimator.h"

#include <ranges>
#include <utility>

namespace quillomar::host {
namespace {

/// Some mobile networks are limited to 128 kbit/s once the monthly data volume is used up.
constexpr std::uint64_t kMinBytesPerSecond = 15'000;
/// Maximum sending rate in bytes per second. Some network switches drop packets of a video frame that is sent
/// faster.
constexpr std::uint64_t kMaxPace = 24'000'000;
constexpr double kFasterFactor = 1.25, kSlowerFactor = 0.75;

constexpr std::size_t kMaxProbes = 100;
constexpr Duration kIdleProbeInterval = 1s;
constexpr Duration kProbeInterval = 50ms;
constexpr Duration kProbeDelayAfterBurst = 25ms;

/// Delays up to this are treated as jitter, not as a queue.
constexpr Duration kJitter = 10ms;
/// The estimate drops only if this many answers in a row indicate a lower rate. A busy controller may answer
/// one of them late.
constexpr std::size_t kConsistentAnswers = 3;
constexpr Duration kComparisonPeriod = 200ms;  // answers are compared with those of this period
/// Packet loss, in thousandths, from which the queue is treated as full. A full queue doesn't grow any
/// further; it drops packets instead.
constexpr std::uint32_t kQueueFullLoss = 250;

/// Maximum number of bytes in flight until the network has carried more than that. At 300 kbit/s they take
/// 0.8 seconds, which the queues of most networks can hold.
constexpr std::uint64_t kInitialBytesInFlight = 30'000;
constexpr std::uint64_t kMinBytesInFlight = 12'000;  // enough to recognize a slow network
constexpr Duration kMaxQueueDelay = 100ms;
constexpr Duration kLostAfter = 1s;
/// If all round trips so far were longer than this, the excess is treated as queueing delay. Otherwise a
/// controller that answers the first probes late would make a slow network look fast.
constexpr Duration kMaxFirstRoundTrip = 300ms;
/// A longer delay isn't a queue: the network was interrupted.
constexpr Duration kInterruptionDelay = 2s;

/// The minimum round trip is measured over up to two of these periods, so that it adapts when the route
/// becomes longer, or when other connections always keep the queue filled.
constexpr Duration kRoundTripPeriod = 10s;

/// Slow, because otherwise a growing queue would be treated as the network's usual jitter.
constexpr int kAnswersToLearnDelay = 16;

constexpr int kTooManyLost = 2;  // consecutive lost probes

constexpr double kPacketSize = 1400;
constexpr double kPacketsToLearnLoss = 500;
constexpr double kPacketsToForgetLoss = 10'000;  // slow, because copies hide most of the packet loss

double seconds(Duration time) { return std::chrono::duration<double>(time).count(); }
std::uint64_t bytes_in(std::uint64_t bytes_per_second, Duration time) {
    return static_cast<std::uint64_t>(static_cast<double>(bytes_per_second) * seconds(time));
}

}  // namespace

void BandwidthEstimator::probe_sent(std::uint64_t id, std::uint64_t sent_bytes, Instant now,
                                    const Burst& burst) {
    const Probe& last = probes_.back();
    const Duration at_pace((sent_bytes - last.sent_bytes) * 1'000'000'000 / pace());
    const Duration sending_time = last.sending_time + std::min(now - last.sent_at, at_pace);
    // Even the slowest network has carried this much since the last probe. Sound alone is less than that.
    const std::uint64_t carried = bytes_in(kMinBytesPerSecond, now - last.sent_at);
    const std::uint64_t before = last.in_flight + sent_bytes - last.sent_bytes;
    const std::uint64_t in_flight =
        std::min(before - std::min(before, carried), sent_bytes - last_answered_.sent_bytes);
    probes_.push_back({id, now, sent_bytes, sending_time, in_flight, burst});
    if (probes_.size() > kMaxProbes) probes_.pop_front();
}

Instant BandwidthEstimator::next_probe_at(std::uint64_t sent_bytes, const Burst& burst) const {
    const Probe& last = probes_.back();
    if (last.id == 0) return last.sent_at;  // no probe has been sent yet
    // The rest of the first video frame waits for the answer.
    if (!known_ && burst.bytes > 0) return last.sent_at;
    const std::uint64_t sent_since = sent_bytes - last.sent_bytes;
    if (sent_since < Burst::kLarge) {
        // If an answer got lost, the session may not be allowed to send the data that would trigger another
        // probe.
        const bool waits = sent_bytes - last_answered_.sent_bytes >= kMinBytesInFlight;
        return last.sent_at + (waits ? min_round_trip() + kMaxQueueDelay : kIdleProbeInterval);
    }
    // A file transfer can be faster than the estimate. Video frames would have to wait until the estimate has
    // caught up.
    if (sent_since >= bytes_in(bytes_per_second_, kProbeInterval)) return last.sent_at;
    // Not after every burst, because otherwise the round trip without a queue would never be measured.
    const bool soon = !known_ || (burst.bytes > 0 && last.burst.bytes == 0);
    return last.sent_at + (soon ? kProbeDelayAfterBurst : kProbeInterval);
}

std::optional<Duration> BandwidthEstimator::answered(std::uint64_t id, std::uint32_t loss_permille,
                                                     Instant now) {
    const auto found = std::ranges::find(probes_, id, &Probe::id);
    if (found == probes_.end() || found->answered_at) return std::nullopt;
    Probe& probe = *found;
    probe.answered_at = now;
    const Duration round_trip = std::max(now - probe.sent_at, Duration::zero());
    record_round_trip(round_trip, now);
    probe.queue_delay = round_trip - min_round_trip();
    usual_delay_ += (probe.queue_delay - usual_delay_) / kAnswersToLearnDelay;
    if (probe.sent_at < last_answered_.sent_at) return round_trip;  // a newer probe has been answered before
    record_loss(loss_permille, probe.sent_bytes - last_answered_.sent_bytes, now);
    if (probe.queue_delay < kInterruptionDelay) update_estimate(probe);
    last_answered_ = probe;
    return round_trip;
}

void BandwidthEstimator::record_round_trip(Duration round_trip, Instant now) {
    if (now - current_minimum_.since >= kRoundTripPeriod)
        previous_minimum_ = std::exchange(current_minimum_, {.since = now});
    current_minimum_.round_trip = std::min(current_minimum_.round_trip, round_trip);
}

void BandwidthEstimator::record_loss(std::uint32_t permille, std::uint64_t bytes, Instant now) {
    losses_.push_back({now, std::max<std::uint64_t>(bytes, 1), permille});
    while (now - losses_.front().at >= 1s) losses_.pop_front();
    const double new_loss = permille / 1e3 - usual_loss_;
    const double packets = static_cast<double>(bytes) / kPacketSize;
    usual_loss_ +=
        new_loss * std::min(packets / (new_loss > 0 ? kPacketsToLearnLoss : kPacketsToForgetLoss), 1.0);
}

void BandwidthEstimator::update_estimate(const Probe& probe) {
    if (!known_ && probe.in_flight < kMinBytesInFlight) return;
    const bool first = !std::exchange(known_, true);
    const std::uint32_t loss = loss_permille();
    const auto rate = [loss](std::uint64_t sent_bytes, Duration time) {
        const double passed = static_cast<double>(sent_bytes) * (1000 - loss) / 1000;
        return static_cast<std::uint64_t>(passed / std::max(seconds(time), 1e-6));
    };
    std::uint64_t lower_bound = kMinBytesPerSecond, upper_bound = UINT64_MAX;
    if (first && min_round_trip() > kMaxFirstRoundTrip) {
        const Duration queue = min_round_trip() + probe.queue_delay - kMaxFirstRoundTrip;
        bytes_per_second_ = std::clamp(rate(probe.in_flight, queue), lower_bound, bytes_per_second_);
        // The answers to earlier probes were late for another reason, and can't be compared with later ones.
        while (&probes_.front() != &probe) probes_.pop_front();
        return;
    }
    for (const Probe& earlier : std::views::reverse(probes_)) {
        const bool before = earlier.answered_at && earlier.sent_at < probe.sent_at;
        if (!before || probe.sent_bytes - earlier.sent_bytes < Burst::kLarge) continue;
        const std::uint64_t sent = probe.sent_bytes - earlier.sent_bytes;
        const Duration apart = probe.sent_at - earlier.sent_at;
        const Duration growth = std::max(probe.queue_delay - earlier.queue_delay, Duration::zero());
        lower_bound = std::max(lower_bound, rate(sent, apart + growth));
        // Excludes pauses, because the path had nothing to carry then.
        if (growth > kJitter || loss >= kQueueFullLoss)
            upper_bound =
                std::min(upper_bound, rate(sent, probe.sending_time - earlier.sending_time + growth));
        if (apart >= kComparisonPeriod) break;
    }
    if (probe.burst.bytes > 0) {
        const Instant passed_at = probe.sent_at + probe.queue_delay;
        lower_bound = std::max(lower_bound, rate(probe.burst.bytes, passed_at - probe.burst.started_at));
    }
    // If a burst exceeds the capacity of the path, the probes after it get lost, too.
    const auto lost = std::ranges::count_if(probes_, [&](const Probe& other) {
        return !other.answered_at && other.sent_at > last_answered_.sent_at && other.sent_at < probe.sent_at;
    });
    if (lost >= kTooManyLost) {
        const std::uint64_t sent = probe.sent_bytes - last_answered_.sent_bytes;
        upper_bound = std::min(upper_bound, rate(sent, probe.sent_at - last_answered_.sent_at));
    }
    // Uses the highest of the last bounds, because a busy controller may answer late for a short time.
    upper_bounds_.push_back(upper_bound);
    if (upper_bounds_.size() > kConsistentAnswers) upper_bounds_.pop_front();
    bytes_per_second_ = std::max(std::min(bytes_per_second_, std::ranges::max(upper_bounds_)), lower_bound);
}

std::uint64_t BandwidthEstimator::pace() const {
    // Occasionally sends faster even if there is a queue, because other connections may have caused it.
    const bool tries_faster = probes_.back().id % 16 < 2;
    const bool faster = last_answered_.queue_delay < kJitter || tries_faster;
    const double speed = static_cast<double>(bytes_per_second_) * (faster ? kFasterFactor : kSlowerFactor);
    return std::min(static_cast<std::uint64_t>(speed), kMaxPace);
}

std::uint64_t BandwidthEstimator::in_flight(std::uint64_t sent_bytes, Instant now) const {
    // Data that has been unanswered for this long is no longer in flight.
    std::uint64_t delivered_or_lost = last_answered_.sent_bytes;
    for (const Probe& probe : probes_) {
        if (now - probe.sent_at >= kLostAfter + min_round_trip())
            delivered_or_lost = std::max(delivered_or_lost, probe.sent_bytes);
    }
    return sent_bytes - std::min(sent_bytes, delivered_or_lost);
}

bool BandwidthEstimator::measuring(std::uint64_t sent_bytes, Instant now) const {
    const bool probed = probes_.back().id != 0;
    return !known_ && probed && in_flight(sent_bytes, now) >= kMinBytesInFlight;
}

std::uint64_t BandwidthEstimator::available_bytes(std::uint64_t sent_bytes, Instant now) const {
    if (probes_.back().id == 0) return kInitialBytesInFlight;  // no probe has been sent yet
    // If an answer is overdue, the network has probably become slower, and more data would wait in its queue.
    const bool overdue = unanswered_for(now) > min_round_trip() + usual_delay_ + 2 * kMaxQueueDelay;
    const std::uint64_t capacity =
        overdue ? 0 : bytes_in(bytes_per_second_, min_round_trip() + kMaxQueueDelay);
    const std::uint64_t delivered = last_answered_.sent_bytes - first_bytes_;
    const std::uint64_t max_in_flight =
        std::clamp(capacity, kMinBytesInFlight, std::max(delivered, kInitialBytesInFlight));
    return max_in_flight - std::min(max_in_flight, in_flight(sent_bytes, now));
}

Duration BandwidthEstimator::min_round_trip() const {
    const Duration minimum = std::min(current_minimum_.round_trip, previous_minimum_.round_trip);
    return minimum == Duration::max() ? Duration::zero() : minimum;
}

Duration BandwidthEstimator::queueing_delay(Instant now) const {
    return std::max(last_answered_.queue_delay, unanswered_for(now) - min_round_trip());
}

Duration BandwidthEstimator::unanswered_for(Instant now) const {
    const auto unanswered = [this](const Probe& probe) { return probe.sent_at > last_answered_.sent_at; };
    const auto oldest = std::ranges::find_if(probes_, unanswered);
    return oldest == probes_.end() ? Duration::zero() : std::max(now - oldest->sent_at, Duration::zero());
}

std::uint32_t BandwidthEstimator::loss_permille() const {
    std::uint64_t bytes = 0, lost = 0;
    for (const Loss& loss : losses_) {
        bytes += loss.bytes;
        lost += loss.bytes * loss.permille;
    }
    return bytes == 0 ? 0 : static_cast<std::uint32_t>(lost / bytes);
}

}  // namespace quillomar::host
