#include "pop/server/source_key_limiter.h"

#include <gtest/gtest.h>

namespace quillomar::pop {
namespace {

base::IpAddress ip(std::uint8_t number) { return base::IpAddress::v4(10, 0, 0, number); }

TEST(SourceKeyLimiter, LimitsEachSourcePerKeyAndInTotal) {
    SourceKeyLimiter limiter(5, 2);
    Instant now = Instant() + 1h;
    EXPECT_TRUE(limiter.allow(ip(1), "a", now));
    EXPECT_TRUE(limiter.would_allow(ip(1), "a", now));
    EXPECT_TRUE(limiter.allow(ip(1), "a", now));
    EXPECT_FALSE(limiter.would_allow(ip(1), "a", now));
    EXPECT_FALSE(limiter.allow(ip(1), "a", now));
    EXPECT_TRUE(limiter.allow(ip(2), "a", now)) << "limits are per source";
    EXPECT_TRUE(limiter.allow(ip(1), "b", now));
    EXPECT_TRUE(limiter.allow(ip(1), "c", now));
    EXPECT_FALSE(limiter.allow(ip(1), "d", now));
    now += 1s;
    EXPECT_TRUE(limiter.allow(ip(1), "a", now));
}

}  // namespace
}  // namespace quillomar::pop
