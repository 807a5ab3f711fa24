#include "pop/admission/push_rate_limiter.h"

#include <gtest/gtest.h>

namespace quillomar::pop {
namespace {

const Instant kStart = Instant() + 1h;

crypto::Ed25519PublicKey host(std::uint64_t number) {
    crypto::Ed25519PublicKey key{};
    base::put_big_endian(key.data(), number);
    return key;
}

TEST(PushRateLimiterTest, AllowsSixPlusTwoUrgentThenOnePerTenSeconds) {
    PushRateLimiter limiter;
    for (int i = 0; i < 6; ++i) EXPECT_FALSE(limiter.admit(host(1), false, kStart));
    EXPECT_EQ(limiter.admit(host(1), false, kStart), PushRefusal::RateLimited);
    for (int i = 0; i < 2; ++i) EXPECT_FALSE(limiter.admit(host(1), true, kStart));
    EXPECT_EQ(limiter.admit(host(1), true, kStart), PushRefusal::RateLimited);
    EXPECT_FALSE(limiter.admit(host(1), false, kStart + 10s));
    EXPECT_EQ(limiter.admit(host(1), false, kStart + 10s), PushRefusal::RateLimited);
}

TEST(PushRateLimiterTest, ManyHostsDontBlockOthers) {
    PushRateLimiter limiter;
    for (std::uint64_t i = 0; i < 2 * TokenBuckets<int>::kMaxKeys; ++i)
        EXPECT_FALSE(limiter.admit(host(i), false, kStart));
}

}  // namespace
}  // namespace quillomar::pop
