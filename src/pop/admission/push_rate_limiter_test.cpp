#include "pop/admission/push_rate_limiter.h"

#include <gtest/gtest.h>

#include "pop/admission/testing/numbered_host.h"

namespace quillomar::pop {
namespace {

using testing::numbered_host;

const Instant kStart = Instant() + 1h;

TEST(PushRateLimiterTest, AllowsSixPlusTwoUrgentThenOnePerTenSeconds) {
    PushRateLimiter limiter;
    for (int i = 0; i < 6; ++i) EXPECT_FALSE(limiter.admit(numbered_host(1), false, kStart));
    EXPECT_EQ(limiter.admit(numbered_host(1), false, kStart), PushRefusal::RateLimited);
    for (int i = 0; i < 2; ++i) EXPECT_FALSE(limiter.admit(numbered_host(1), true, kStart));
    EXPECT_EQ(limiter.admit(numbered_host(1), true, kStart), PushRefusal::RateLimited);
    EXPECT_FALSE(limiter.admit(numbered_host(1), false, kStart + 10s));
    EXPECT_EQ(limiter.admit(numbered_host(1), false, kStart + 10s), PushRefusal::RateLimited);
}

TEST(PushRateLimiterTest, ManyHostsDontBlockOthers) {
    PushRateLimiter limiter;
    for (std::uint64_t i = 0; i < 2 * TokenBuckets<int>::kMaxKeys; ++i)
        EXPECT_FALSE(limiter.admit(numbered_host(i), false, kStart));
}

}  // namespace
}  // namespace quillomar::pop
