#pragma once

#include <string_view>

#include "base/rate_limits.h"
#include "pop/keyed_hash.h"

namespace quillomar::pop {

/// So many events a second from each address, and so many of them for one key. Nobody uses up what others
/// have.
class SourceKeyLimiter {
 public:
    SourceKeyLimiter(std::uint32_t per_source, std::uint32_t per_key)
        : sources_(per_source), keys_(per_key) {}

    bool allow(const base::IpAddress& source, std::string_view key, Instant now) {
        return sources_.allow(source, now) && keys_.allow(hash_of(source, key), now);
    }
    /// What allow() would say, without counting.
    bool would_allow(const base::IpAddress& source, std::string_view key, Instant now) const {
        return sources_.would_allow(source, now) && keys_.would_allow(hash_of(source, key), now);
    }

 private:
    /// The key may be long.
    static std::uint64_t hash_of(const base::IpAddress& source, std::string_view key) {
        return KeyedHash()(std::pair(source, key));
    }

    base::ShareLimiter<base::IpAddress> sources_;
    base::ShareLimiter<std::uint64_t> keys_;
};

}  // namespace quillomar::pop
