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

TEST(SourceKeyLimiter, CountsAllIpv6AddressesOfASubscriberTogether) {
    SourceKeyLimiter limiter(5, 2);
    const Instant now = Instant() + 1h;
    const auto allow = [&](const char* address) {
        return limiter.allow(base::IpAddress::parse(address).value(), "a", now);
    };
    EXPECT_TRUE(allow("2001:db8:0:1::1"));
    EXPECT_TRUE(allow("2001:db8:0:1::2"));
    EXPECT_FALSE(allow("2001:db8:0:1::3"));
    EXPECT_TRUE(allow("2001:db8:0:2::1"));
}

}  // namespace
}  // namespace quillomar::pop
