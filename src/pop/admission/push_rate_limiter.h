#pragma once

#include <optional>
#include <unordered_map>

#include "crypto/suite.h"
#include "pop/keyed_hash.h"
#include "pop/token_bucket.h"

namespace quillomar::pop {

enum class PushRefusal { RateLimited };
DEBUG_ENUM(PushRefusal, RateLimited)

/// How often a host may push its admission material: a few times at once, then every 10 seconds. Nobody is
/// kept out by many others: one of them is forgotten, and may push as if it were new.
class PushRateLimiter {
 public:
    static constexpr std::size_t kMostHosts = 4096;

    /// The reserve is for a host of which the relay has nothing.
    std::optional<PushRefusal> admit(const crypto::Ed25519PublicKey& host_key, bool may_use_reserve,
                                     Instant now);

 private:
    struct Bucket {
        TokenBucket main;
        TokenBucket reserve;
    };
    struct KeyHash {
        std::size_t operator()(const crypto::Ed25519PublicKey& key) const noexcept {
            return KeyedHash()(text_of(key));
        }
    };

    std::unordered_map<crypto::Ed25519PublicKey, Bucket, KeyHash> buckets_;
};

}  // namespace quillomar::pop
