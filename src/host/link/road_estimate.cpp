#include "host/link/road_estimate.h"

#include <algorithm>
#include <utility>

namespace quillomar::host {
namespace {

constexpr std::uint64_t kLeastBytesPerSecond = 30'000;
constexpr std::uint64_t kMostBytesPerSecond = 24'000'000;
constexpr std::uint64_t kQuickRoad = 2'500'000;

constexpr std::size_t kMostProbes = 100;
constexpr Duration kProbeAtRest = 1s;
constexpr Duration kProbeInUse = 90ms;    // not in step with the pictures
constexpr Duration kProbeAtFirst = 25ms;  // until the road is known
constexpr Duration kProbeBehindBurst = 50ms;
constexpr std::uint64_t kInUse = 4000;  // bytes since the last probe

/// What is sent before anything is known of the road: any road that can carry a session takes this at once.
constexpr std::uint64_t kFirstFlight = 48'000;
constexpr std::uint64_t kLeastFlight = 12'000;

/// The least round trip is taken over twice this time, so that it follows when the way becomes longer.
constexpr Duration kPeriod = 10s;

// The session itself keeps the queue this short. What is longer by chance doesn't count.
constexpr Duration kOwnQueue = 20ms;
constexpr Duration kSteadyQueue = 4ms;
constexpr Duration kMeasured = 180ms;  // between two answers that tell what comes through
// Others keep it as long as they can. Among them the session does as they do, or it would get nothing.
constexpr Duration kOwnQueueLasts = 1500ms;
constexpr Duration kOthersStay = 10s;
constexpr Duration kShortQueue = 50ms;
constexpr Duration kLongQueue = 150ms;

constexpr Duration kSilence = 1s;
constexpr std::uint32_t kNoticeableLoss = 20;  // in thousandths; with a queue it means that the queue is full
constexpr std::uint32_t kHeavyLoss = 100;
constexpr std::uint64_t kPacket = 1400;
constexpr double kPacketsToLearnLoss = 500;
constexpr double kPacketsToForgetLoss = 10'000;  // who sends everything twice sees little of it

/// So many hundredths.
std::uint64_t percent(std::uint64_t percentage, std::uint64_t of) { return of * percentage / 100; }
std::uint64_t rate(std::uint64_t bytes, Duration time) {
    return static_cast<std::uint64_t>(static_cast<double>(bytes) /
                                      std::chrono::duration<double>(time).count());
}
std::uint64_t bytes_in(std::uint64_t bytes_per_second, Duration time) {
    return static_cast<std::uint64_t>(static_cast<double>(bytes_per_second) *
                                      std::chrono::duration<double>(time).count());
}

}  // namespace

void RoadEstimate::probe_sent(std::uint64_t id, std::uint64_t sent_bytes, Instant now, const Burst& burst) {
    probes_.push_back({id, now, sent_bytes, confirmed_bytes_, tells(burst) ? burst : Burst()});
    if (probes_.size() > kMostProbes) probes_.pop_front();
    if (unanswered_for(now) >= kSilence + least_round_trip() && now - lowered_at_ >= kSilence) {
        bytes_per_second_ = std::max(bytes_per_second_ / 2, kLeastBytesPerSecond);
        lowered_at_ = now;
    }
}

/// A slow road is busy for longer than a burst: there the queue tells enough.
bool RoadEstimate::tells(const Burst& burst) const {
    return burst.bytes >= Burst::kLarge && bytes_per_second_ >= kQuickRoad;
}

Instant RoadEstimate::next_probe_at(std::uint64_t sent_bytes, const Burst& burst) const {
    if (probes_.empty()) return {};
    const Probe& last = probes_.back();
    const std::uint64_t sent_since = sent_bytes - last.sent_bytes;
    if (sent_since < kInUse) return last.sent_at + kProbeAtRest;
    if (!known_) return last.sent_at + kProbeAtFirst;
    // Files may be faster than all that is known of the road. Pictures would wait for it to be known.
    if (sent_since >= bytes_in(bytes_per_second_, kProbeInUse)) return last.sent_at;
    // Not each time, or nobody would know the road without a queue.
    const bool behind_burst = tells(burst) && last.burst.bytes == 0;
    return last.sent_at + (behind_burst ? kProbeBehindBurst : kProbeInUse);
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
    const double news = loss_permille / 1e3 - usual_loss_;
    const double packets = static_cast<double>(sent_since) / kPacket;
    usual_loss_ += news * std::min(packets / (news > 0 ? kPacketsToLearnLoss : kPacketsToForgetLoss), 1.0);
    queue_.note(round_trip - least_round_trip());
    adapt(probe, sent_since, since);
    return round_trip;
}

void RoadEstimate::Queue::note(Duration queue) {
    before_that = std::exchange(before, std::exchange(now, queue));
    // A queue that grows or shrinks does so evenly.
    wobble = (7 * wobble + std::chrono::abs(now - 2 * before + before_that) / 2) / 8;
}

/// The most that the road can have carried a second while the probe was on it; nothing when there was no
/// queue or too little in it to tell.
std::optional<std::uint64_t> RoadEstimate::most_that_passed(const Probe& probe) const {
    std::optional<std::uint64_t> most;
    const auto note = [&](std::uint64_t bytes, Duration time) {
        if (bytes >= Burst::kLarge) most = std::min(most.value_or(kMostBytesPerSecond), rate(bytes, time));
    };
    // What was ahead of it in the queue has passed in that time.
    if (queue_.now >= 10ms) note(probe.sent_bytes - probe.confirmed_bytes, queue_.now);
    // Two that were in the queue together: what was sent between them has passed between their answers.
    for (const Probe& earlier : probes_) {
        if (!earlier.answered_at || earlier.sent_at >= probe.sent_at) continue;
        const Duration between = *probe.answered_at - *earlier.answered_at;
        if (*earlier.answered_at - least_round_trip() < probe.sent_at || between < 40ms) continue;
        note(probe.sent_bytes - earlier.sent_bytes, between);
        break;
    }
    if (most) *most = *most * (1000 - loss_permille_since(lowered_at_)) / 1000;
    return most;
}

/// What has come through a second, for at least so long up to this answer. While there was a queue all the
/// time, that is what the road carries.
std::uint64_t RoadEstimate::throughput(const Probe& probe, Duration measured) const {
    for (auto earlier = probes_.rbegin(); earlier != probes_.rend(); ++earlier) {
        if (!earlier->answered_at || earlier->sent_at >= probe.sent_at) continue;
        const Duration between = *probe.answered_at - *earlier->answered_at;
        if (between >= measured) return rate(probe.sent_bytes - earlier->sent_bytes, between);
    }
    return bytes_per_second_;
}

/// None unless there were several answers.
Duration RoadEstimate::shortest_queue_since(Instant start) const {
    constexpr int kSeveral = 5;
    Duration shortest = Duration::max();
    int answers = 0;
    for (const Probe& probe : probes_) {
        if (!probe.answered_at || *probe.answered_at < start) continue;
        shortest = std::min<Duration>(shortest, *probe.answered_at - probe.sent_at - least_round_trip());
        ++answers;
    }
    return answers < kSeveral ? Duration::zero() : shortest;
}

/// Whether the pace, and not the road, has held the burst up.
bool RoadEstimate::keeps_up_with(const Burst& burst, Instant passed_at) const {
    if (burst.bytes < Burst::kLarge) return false;
    return passed_at <= burst.began ||
           rate(burst.bytes, passed_at - burst.began) >= percent(80, bytes_per_second_);
}

void RoadEstimate::adapt(const Probe& probe, std::uint64_t sent_since, Duration since) {
    if (!known_) return begin(probe);
    const Instant now = *probe.answered_at;
    const std::uint32_t loss = loss_permille_since(lowered_at_);
    const auto most = most_that_passed(probe);
    // Who sends little hasn't filled the road: others have, or the controller took its time.
    const bool used = sent_since >= bytes_in(bytes_per_second_, since) / 2 ||
                      keeps_up_with(probe.burst, now - least_round_trip());
    const bool among_others = now < others_until_;
    const Duration own_queue = kOwnQueue + 2 * queue_.wobble;
    if (queue_.longest() < own_queue / 2) full_since_.reset();

    const bool much_too_fast = queue_.now >= kLongQueue || loss >= kHeavyLoss;
    if (!among_others && !much_too_fast && used && queue_.shortest() >= own_queue) {
        make_room(probe);
    } else if (much_too_fast && !among_others) {
        if (most || used)
            give_way(probe, std::max(percent(70, most.value_or(bytes_per_second_)), bytes_per_second_ / 4));
    } else if (much_too_fast || (loss >= kNoticeableLoss && queue_.now >= kShortQueue / 2)) {
        // As others do. What comes through is only this session's share.
        if (used) give_way(probe, percent(70, bytes_per_second_));
    } else if (used) {
        grow(probe, since, among_others);
    }
    if (used && !among_others && shortest_queue_since(now - 1s) >= kSteadyQueue + queue_.wobble) {
        bytes_per_second_ = std::min(bytes_per_second_, percent(110, throughput(probe, 1s)));
    }
}

/// The first picture has come through.
void RoadEstimate::begin(const Probe& probe) {
    if (probe.sent_bytes - probe.confirmed_bytes < Burst::kLarge) return;
    known_ = true;
    lower_to(std::min(most_that_passed(probe).value_or(bytes_per_second_), kFirstBytesPerSecond),
             *probe.answered_at);
}

void RoadEstimate::lower_to(std::uint64_t bytes_per_second, Instant now) {
    bytes_per_second_ = std::max(bytes_per_second, kLeastBytesPerSecond);
    lowered_at_ = now;
    steps_beyond_limit_ = 0;
}

/// A queue that the session has made itself goes away when a little less is sent than comes through.
void RoadEstimate::make_room(const Probe& probe) {
    const Instant now = *probe.answered_at;
    if (!full_since_) {
        full_since_ = now;
        speed_before_full_ = bytes_per_second_;
    }
    if (now - *full_since_ >= kOwnQueueLasts + 3 * least_round_trip()) {
        others_until_ = now + kOthersStay;
        bytes_per_second_ = speed_before_full_;
        return;
    }
    // What was sent before the last step down says nothing about its effect, and the queue behind a single
    // picture goes away by itself.
    const std::uint64_t passed = throughput(probe, kMeasured);
    if (probe.sent_at < lowered_at_ || passed < percent(60, bytes_per_second_)) return;
    last_limit_ = std::min(bytes_per_second_, passed);
    const std::uint64_t to_drain = bytes_in(last_limit_, std::min<Duration>(queue_.now, 200ms));
    lower_to(std::max(percent(90, last_limit_) - to_drain, percent(60, speed_before_full_)), now);
}

/// Much has queued up or got lost.
void RoadEstimate::give_way(const Probe& probe, std::uint64_t bytes_per_second) {
    if (probe.sent_at < lowered_at_) return;
    last_limit_ = std::min(bytes_per_second_, bytes_per_second * 10 / 7);
    lower_to(std::min(bytes_per_second, percent(70, bytes_per_second_)), *probe.answered_at);
}

void RoadEstimate::grow(const Probe& probe, Duration since, bool among_others) {
    const Duration round_trip = *probe.answered_at - probe.sent_at;
    std::uint64_t& speed = bytes_per_second_;
    if (queue_.now >= kShortQueue) {
        // As others do who fill the queue: a packet more for each round trip.
        steps_beyond_limit_ = 0;
        speed += rate(kPacket, round_trip) * since / std::max(since, round_trip);
    } else {
        // Fast up to where the road was full the last time, with care around there, then fast again.
        const bool near_limit = speed >= percent(85, last_limit_) && speed <= percent(105, last_limit_);
        const bool careful =
            !among_others && (near_limit || queue_.shortest() >= kOwnQueue / 2 + queue_.wobble);
        double growth = 0.15;
        if (careful) {
            steps_beyond_limit_ = 0;
            growth = 0.02;
        } else if (speed >= last_limit_) {
            growth = std::min(growth, 0.01 * (1 << std::min(++steps_beyond_limit_, 10)));
        }
        growth *= std::min(1.0, 100 / std::chrono::duration<double, std::milli>(round_trip).count());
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
    return std::max(queue_.now, unanswered_for(now) - least_round_trip());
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
