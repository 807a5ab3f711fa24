#include "pop/admission/push_rate_limiter.h"

namespace quillomar::pop {
namespace {

constexpr TokenRate kMain{6, 0.1};
constexpr TokenRate kReserve{2, 0.1};

}  // namespace

std::optional<PushRefusal> PushRateLimiter::admit(const crypto::Ed25519PublicKey& host_key,
                                                  bool may_use_reserve, Instant now) {
    if (buckets_.size() >= kMostHosts && !buckets_.contains(host_key)) {
        std::erase_if(buckets_, [&](const auto& bucket) {
            return bucket.second.main.full(now) && bucket.second.reserve.full(now);
        });
        if (buckets_.size() >= kMostHosts) buckets_.erase(buckets_.begin());
    }
    Bucket& bucket = buckets_.try_emplace(host_key, Bucket{{kMain, now}, {kReserve, now}}).first->second;
    if (bucket.main.take(now) || (may_use_reserve && bucket.reserve.take(now))) return std::nullopt;
    return PushRefusal::RateLimited;
}

}  // namespace quillomar::pop
