/*
 * Drives AuthThrottle with made-up times and a callback whose answer the test picks, so lockouts
 * of several minutes are checked without waiting. Guesser holds a fresh throttle for a test and
 * turns a small number into an IPv4 peer.
 */
#include "host/admission/auth_throttle.h"

#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

using auth_outcome::Accepted;
using auth_outcome::Denied;
using auth_outcome::LockedOut;

base::IpAddress peer(std::uint8_t number) { return base::IpAddress::v4(192, 0, 2, number); }

struct Guesser {
    AuthOutcome guess(std::uint8_t from, std::uint64_t now_ms, bool right = false) {
        return throttle.evaluate(peer(from), now_ms, [=] { return right; });
    }
    AuthThrottle throttle;
};

TEST(AuthThrottle, LocksAnAddressOutAfterFiveFailures) {
    Guesser it;
    for (std::uint32_t failures = 1; failures <= 4; ++failures)
        EXPECT_EQ(it.guess(1, 1000), AuthOutcome(Denied{failures}));
    // A success erases the peer's count, which is why the next loop starts at 1 again.
    EXPECT_EQ(it.guess(1, 1000, true), AuthOutcome(Accepted{}));
    for (std::uint32_t failures = 1; failures <= 5; ++failures)
        EXPECT_EQ(it.guess(1, 1000), AuthOutcome(Denied{failures}));
    // The fifth failure at 1000 locks until 301'000, which leaves 299'000 at 2000. At 301'000
    // itself the lock is over.
    EXPECT_EQ(it.guess(1, 2000, true), AuthOutcome(LockedOut{5, 299'000}));
    EXPECT_EQ(it.guess(2, 2000, true), AuthOutcome(Accepted{}));
    EXPECT_EQ(it.guess(1, 301'000), AuthOutcome(Denied{1}));
}

TEST(AuthThrottle, CountsAllIPv6AddressesOfASubscriberAsOne) {
    AuthThrottle throttle;
    const auto guess = [&](const char* from) {
        return throttle.evaluate(*base::IpAddress::parse(from), 1000, [] { return false; });
    };
    EXPECT_EQ(guess("2001:db8:0:1::1"), AuthOutcome(Denied{1}));
    EXPECT_EQ(guess("2001:db8:0:1:ffff::"), AuthOutcome(Denied{2}));
    EXPECT_EQ(guess("2001:db8:0:2::1"), AuthOutcome(Denied{1}));
}

TEST(AuthThrottle, LocksEverybodyOutAfterTwentyFailures) {
    Guesser it;
    // One failure for each peer stays below the limit of 5, so only the shared count reaches its
    // limit.
    for (std::uint8_t i = 0; i < 20; ++i) EXPECT_EQ(it.guess(i, 1000), AuthOutcome(Denied{1}));
    EXPECT_EQ(it.guess(99, 1001, true), AuthOutcome(LockedOut{0, 899'999}));
    EXPECT_EQ(it.guess(0, 1001), AuthOutcome(LockedOut{1, 899'999}));
    // Peer 0 never had a lock of its own, so its count goes on from 1 to 2.
    EXPECT_EQ(it.guess(0, 901'000), AuthOutcome(Denied{2}));
    EXPECT_EQ(it.guess(99, 901'000, true), AuthOutcome(Accepted{}));
}

}  // namespace
}  // namespace quillomar::host
