#include "host/passwords/auth_throttle.h"

#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

using auth_outcome::Accepted;
using auth_outcome::Denied;
using auth_outcome::LockedOut;

base::IpAddress peer(std::uint8_t number) { return base::IpAddress::v4(192, 0, 2, number); }

struct Guesser {
    AuthOutcome guess(std::uint8_t from, Duration now, bool right = false) {
        return throttle.evaluate(peer(from), Instant(now), [=] { return right; });
    }
    AuthThrottle throttle;
};

TEST(AuthThrottle, LocksAnAddressOutAfterFiveFailures) {
    Guesser it;
    for (std::uint32_t failures = 1; failures <= 4; ++failures)
        EXPECT_EQ(it.guess(1, 1000ms), AuthOutcome(Denied{failures}));
    EXPECT_EQ(it.guess(1, 1000ms, true), AuthOutcome(Accepted{}));
    for (std::uint32_t failures = 1; failures <= 5; ++failures)
        EXPECT_EQ(it.guess(1, 1000ms), AuthOutcome(Denied{failures}));
    EXPECT_EQ(it.guess(1, 2000ms, true), AuthOutcome(LockedOut{5, 299'000}));
    EXPECT_EQ(it.guess(2, 2000ms, true), AuthOutcome(Accepted{}));
    EXPECT_EQ(it.guess(1, 301'000ms), AuthOutcome(Denied{1}));
}

TEST(AuthThrottle, TreatsIPv6AddressesOfOneSubscriberAsOne) {
    AuthThrottle throttle;
    const auto guess = [&](const char* from) {
        return throttle.evaluate(*base::IpAddress::parse(from), Instant(), [] { return false; });
    };
    EXPECT_EQ(guess("2001:db8:0:1::1"), AuthOutcome(Denied{1}));
    EXPECT_EQ(guess("2001:db8:0:1:ffff::"), AuthOutcome(Denied{2}));
    EXPECT_EQ(guess("2001:db8:0:2::1"), AuthOutcome(Denied{1}));
}

TEST(AuthThrottle, LocksAllAddressesOutAfterTwentyFailures) {
    Guesser it;
    for (std::uint8_t i = 0; i < 20; ++i) EXPECT_EQ(it.guess(i, 1000ms), AuthOutcome(Denied{1}));
    EXPECT_EQ(it.guess(99, 1001ms, true), AuthOutcome(LockedOut{0, 899'999}));
    EXPECT_EQ(it.guess(0, 1001ms), AuthOutcome(LockedOut{1, 899'999}));
    EXPECT_EQ(it.guess(0, 901'000ms), AuthOutcome(Denied{2}));
    EXPECT_EQ(it.guess(99, 901'000ms, true), AuthOutcome(Accepted{}));
}

TEST(AuthThrottle, ForgetsOldFailuresWhenTheTableIsFull) {
    Guesser it;
    EXPECT_EQ(it.guess(1, 0s), AuthOutcome(Denied{1}));
    for (int hour = 1; hour <= 1024; ++hour) {
        const auto other = base::IpAddress::v4(10, 0, static_cast<std::uint8_t>(hour / 256),
                                               static_cast<std::uint8_t>(hour % 256));
        it.throttle.evaluate(other, Instant(hour * 1h), [] { return false; });
    }
    EXPECT_EQ(it.guess(1, 2000h), AuthOutcome(Denied{1}));
}

}  // namespace
}  // namespace quillomar::host
