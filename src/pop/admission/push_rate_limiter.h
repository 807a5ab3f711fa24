#pragma once

#include <optional>

#include "crypto/suite.h"
#include "pop/token_bucket.h"

namespace quillomar::pop {

enum class PushRefusal { RateLimited };

/// Limits how often a host may send its admission documents: a few times immediately, then once every 10
/// seconds.
class PushRateLimiter {
 public:
    /// Pass `may_use_reserve` for hosts without documents in the cache.
    std::optional<PushRefusal> admit(const crypto::Ed25519PublicKey& host_key, bool may_use_reserve,
                                     Instant now) {
        if (main_.take(host_key, now) || (may_use_reserve && reserve_.take(host_key, now)))
            return std::nullopt;
        return PushRefusal::RateLimited;
    }

 private:
    using Buckets = TokenBuckets<crypto::Ed25519PublicKey>;

    Buckets main_{{6, 0.1}};
    Buckets reserve_{{2, 0.1}};
};

}  // namespace quillomar::pop
