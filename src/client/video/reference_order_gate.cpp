#include "client/video/reference_order_gate.h"

#include <algorithm>

namespace quillomar::client {
namespace {

constexpr std::size_t kMaxFrames = 360;
constexpr std::size_t kMaxBytes = 48 << 20;
constexpr Duration kGapTimeout = 200ms;  // or twice the round trip, if that is longer
constexpr Duration kMaxWait = 6s;
constexpr std::uint64_t kMaxFramesInGap = 4096;

}  // namespace

GateOutcome ReferenceOrderGate::offer(HeldFrame frame, Instant now, bool over_tcp_relay) {
    const std::uint64_t id = frame.frame.frame_id;
    if ((last_released_ && id <= *last_released_) || waiting_.contains(id)) return {.dropped = 1};

    GateOutcome outcome;
    bytes_held_ += frame.frame.coded_frame_bytes;
    if (frame.frame.keyframe || can_follow(frame.frame)) {
        while (!waiting_.empty() && waiting_.begin()->first < id) {
            bytes_held_ -= waiting_.begin()->second.frame.coded_frame_bytes;
            waiting_.erase(waiting_.begin());
            ++outcome.dropped;
        }
        release(std::move(frame));
        drain_waiting(now);
    } else {
        waiting_.emplace(id, std::move(frame));
        if (!waiting_since_) waiting_since_ = now;
        outcome.held = true;
    }
    // On a reliable stream, missing frames never arrive.
    if ((outcome.held && over_tcp_relay) || holds_too_much(now)) {
        outcome.flushed = give_up_now().flushed;
        outcome.keyframe_needed = true;
    }
    return outcome;
}

GateOutcome ReferenceOrderGate::poll(Instant now, const std::vector<std::uint64_t>& in_progress,
                                     Duration round_trip) {
    if (waiting_.empty() || gap_is_filling(in_progress)) {
        gap_since_.reset();
    } else if (!gap_since_) {
        gap_since_ = now;
    }
    const bool gap_stays = gap_since_ && now - *gap_since_ >= std::max(kGapTimeout, 2 * round_trip);
    return gap_stays || holds_too_much(now) ? give_up_now() : GateOutcome{};
}

GateOutcome ReferenceOrderGate::give_up_now() {
    const GateOutcome outcome{.flushed = ready_.size() + waiting_.size(), .keyframe_needed = true};
    ready_.clear();
    waiting_.clear();
    bytes_held_ = 0;
    anchor_.reset();
    waiting_since_.reset();
    gap_since_.reset();
    return outcome;
}

void ReferenceOrderGate::drop_next_ready() {
    bytes_held_ -= ready_.front().frame.coded_frame_bytes;
    ready_.pop_front();
}

bool ReferenceOrderGate::can_follow(const protocol::AssembledVideoFrame& frame) const {
    return last_released_ && frame.frame_id == *last_released_ + 1 && frame.dependency_frame_id == anchor_;
}

void ReferenceOrderGate::release(HeldFrame frame) {
    last_released_ = frame.frame.frame_id;
    if (frame.frame.keyframe) anchor_ = last_released_;
    ready_.push_back(std::move(frame));
}

void ReferenceOrderGate::drain_waiting(Instant now) {
    while (!waiting_.empty() && can_follow(waiting_.begin()->second.frame)) {
        release(std::move(waiting_.extract(waiting_.begin()).mapped()));
    }
    gap_since_.reset();
    waiting_since_ = waiting_.empty() ? std::nullopt : std::optional(now);
}

/// Returns true if a missing frame was partly received. Its lost chunks are requested again.
bool ReferenceOrderGate::gap_is_filling(const std::vector<std::uint64_t>& in_progress) const {
    const auto& [first, held] = *waiting_.begin();
    const std::uint64_t keyframe = held.frame.dependency_frame_id;
    if (keyframe != anchor_ && std::binary_search(in_progress.begin(), in_progress.end(), keyframe)) {
        return true;
    }
    const std::uint64_t next = last_released_ ? *last_released_ + 1 : first;
    if (first - next > kMaxFramesInGap) return false;
    const auto missing = std::lower_bound(in_progress.begin(), in_progress.end(), next);
    return missing != in_progress.end() && *missing < first;
}

bool ReferenceOrderGate::holds_too_much(Instant now) const {
    return (waiting_since_ && now - *waiting_since_ >= kMaxWait) ||
           ready_.size() + waiting_.size() > kMaxFrames || bytes_held_ > kMaxBytes;
}

}  // namespace quillomar::client
