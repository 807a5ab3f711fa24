#pragma once

#include <algorithm>

#include "base/clock.h"

namespace quillomar::pop {

/// How much at once, and how much each second after that.
struct TokenRate {
    double capacity;
    double per_second;
};

/// Starts full.
class TokenBucket {
 public:
    TokenBucket(TokenRate rate, Instant now) : rate_(rate), tokens_(rate.capacity), refilled_(now) {}

    bool take(Instant now) {
        const double seconds =
            std::chrono::duration<double>(std::max(now - refilled_, Duration::zero())).count();
        tokens_ = std::min(tokens_ + seconds * rate_.per_second, rate_.capacity);
        refilled_ = now;
        if (tokens_ < 1) return false;
        tokens_ -= 1;
        return true;
    }
    Instant refilled() const { return refilled_; }

 private:
    TokenRate rate_;
    double tokens_;
    Instant refilled_;
};

}  // namespace quillomar::pop
