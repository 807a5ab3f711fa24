/*
 * Decides from the times that callers pass whether an event may go ahead now, and for some
 * limiters when a refused one may.
 */
#include "base/rate_limits.h"

#include <algorithm>

namespace quillomar::base {
namespace {

constexpr std::size_t kMaxKeys = 256;

}  // namespace

bool KeyedRateLimiter::allow(Key key, Instant now, Duration interval) {
    while (!recent_.empty() && now - recent_.front().second > interval) recent_.pop_front();
    auto is_key = [&](const auto& entry) { return entry.first == key; };
    // A refused event isn't stored, so repeated tries don't prolong the wait.
    if (recent_.size() >= kMaxKeys || std::any_of(recent_.begin(), recent_.end(), is_key)) return false;
    recent_.emplace_back(key, now);
    return true;
}

bool CooldownGate::try_pass(Instant now) {
    // A pass also clears an earlier refusal.
    pending_ = cooling(now);
    if (pending_) {
        ++coalesced_;
        return false;
    }
    last_pass_ = now;
    return true;
}

bool CooldownGate::take_pending(Instant now) {
    if (!pending_ || cooling(now)) return false;
    pending_ = false;
    last_pass_ = now;
    return true;
}

void SecondBudget::refill(Instant now) {
    if (now - refilled_ < 1s) return;
    // Unused tokens don't add up over several seconds.
    tokens_ = capacity_;
    refilled_ = now;
}

bool FramePacingBucket::take(Instant now, Duration interval) {
    using Seconds = std::chrono::duration<double>;
    if (last_refill_) {
        // The lower limit of 1us avoids a division by zero.
        double frames = Seconds(now - *last_refill_) / std::max<Seconds>(interval, 1us);
        tokens_ = std::min(tokens_ + frames, kMaxTokens);
    }
    last_refill_ = now;
    if (tokens_ < 1) return false;
    tokens_ -= 1;
    return true;
}

Instant FramePacingBucket::ready_at(Duration interval) const {
    // With 0.25 tokens and an interval of 20ms, 15ms are missing. The extra microsecond covers
    // rounding errors, so that take() finds a whole token.
    const auto missing = std::chrono::duration<double, std::nano>(interval) * std::max(1 - tokens_, 0.0);
    return last_refill_.value_or(Instant()) + std::chrono::ceil<Duration>(missing) + 1us;
}

}  // namespace quillomar::base
