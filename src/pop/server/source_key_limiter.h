#pragma once

#include <string_view>

#include "base/rate_limits.h"
#include "pop/keyed_hash.h"

namespace quillomar::pop {

/// Limits the number of events per second for each subscriber, and for each of their keys. A sender can't use
/// up the limits of others.
class SourceKeyLimiter {
 public:
    SourceKeyLimiter(std::uint32_t per_source, std::uint32_t per_key)
        : sources_(per_source), keys_(per_key) {}

    bool allow(const base::IpAddress& source, std::string_view key, Instant now) {
        return sources_.allow(source.subscriber(), now) && keys_.allow(hash_of(source, key), now);
    }
    /// Returns the result of allow() without counting the event.
    bool would_allow(const base::IpAddress& source, std::string_view key, Instant now) const {
        return sources_.would_allow(source.subscriber(), now) && keys_.would_allow(hash_of(source, key), now);
    }

 private:
    /// Hashes the key, because it may be long.
    static std::uint64_t hash_of(const base::IpAddress& source, std::string_view key) {
        return KeyedHash()(std::pair(source.subscriber(), key));
    }

    base::PerKeyRateLimiter<base::IpAddress> sources_;
    base::PerKeyRateLimiter<std::uint64_t> keys_;
};

}  // namespace quillomar::pop
