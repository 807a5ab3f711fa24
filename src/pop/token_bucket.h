#pragma once

#include <algorithm>

#include "base/clock.h"

namespace quillomar::pop {

/// How much at once, and how much each second after that.
struct TokenRate {
    double capacity;
    double per_second;

    TokenRate operator*(double times) const { return {capacity * times, per_second * times}; }
};

/// Starts full.
class TokenBucket {
 public:
    TokenBucket(TokenRate rate, Instant now) : rate_(rate), tokens_(rate.capacity), refilled_(now) {}

    bool take(Instant now) {
        tokens_ = level(now);
        refilled_ = now;
        if (tokens_ < 1) return false;
        tokens_ -= 1;
        return true;
    }
    Instant refilled() const { return refilled_; }
    bool full(Instant now) const { return level(now) >= rate_.capacity; }
    bool low(Instant now) const { return level(now) < rate_.capacity / 2; }

 private:
    double level(Instant now) const {
        const double seconds =
            std::chrono::duration<double>(std::max(now - refilled_, Duration::zero())).count();
        return std::min(tokens_ + seconds * rate_.per_second, rate_.capacity);
    }

    TokenRate rate_;
    double tokens_;
    Instant refilled_;
};

}  // namespace quillomar::pop
