#pragma once

#include <algorithm>
#include <map>

#include "base/clock.h"

namespace quillomar::pop {

/// The size of a burst, and the rate after it.
struct TokenRate {
    double capacity;
    double per_second;

    TokenRate operator*(double times) const { return {capacity * times, per_second * times}; }
};

/// Limits the rate of events. Starts full.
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

/// A TokenBucket per key. If there are too many keys, the one that has been inactive for the longest time is
/// removed, so that a flood of new keys can't lock out any other.
template <typename Key>
class TokenBuckets {
 public:
    static constexpr std::size_t kMaxKeys = 4096;

    explicit TokenBuckets(TokenRate rate) : rate_(rate) {}

    bool take(const Key& key, Instant now) {
        if (buckets_.size() >= kMaxKeys && !buckets_.contains(key)) {
            buckets_.erase(std::ranges::min_element(
                buckets_, {}, [](const auto& bucket) { return bucket.second.refilled(); }));
        }
        return buckets_.try_emplace(key, rate_, now).first->second.take(now);
    }

 private:
    TokenRate rate_;
    std::map<Key, TokenBucket> buckets_;
};

}  // namespace quillomar::pop
