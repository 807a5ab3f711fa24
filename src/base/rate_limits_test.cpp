/*
 * Runs the limiters on made-up times counted from `kStart`, so that no test has to sleep and the
 * exact edges of each interval can be checked.
 */
#include "base/rate_limits.h"

#include <gtest/gtest.h>

namespace quillomar::base {
namespace {

const Instant kStart{1h};

TEST(Backoff, DoublesUpToTheMaximumDelay) {
    constexpr Backoff kBackoff{1s, 60s};
    std::vector<Duration> waits;
    for (std::uint32_t failures = 0; failures < 9; ++failures) waits.push_back(kBackoff.after(failures));
    // The sixth failure gives 32s. The seventh would give 64s, which is cut to 60s.
    EXPECT_EQ(waits, (std::vector<Duration>{0s, 1s, 2s, 4s, 8s, 16s, 32s, 60s, 60s}));
    // The doubling stops once the maximum is reached, so even the largest count neither overflows
    // nor loops for long.
    EXPECT_EQ(kBackoff.after(~0U), 60s);
}

TEST(LogEveryN, IsDueForTheFirstEventAndEachFullMultiple) {
    LogEveryN line(10);
    EXPECT_FALSE(line.add(0));
    EXPECT_TRUE(line.add());
    // The total goes from 1 to 9, still below the first multiple of 10.
    EXPECT_FALSE(line.add(8));
    EXPECT_TRUE(line.due_next());
    // Going from 9 to 34 passes 10, 20 and 30, but makes only one line due. The next calls reach
    // 39 and then 40.
    EXPECT_TRUE(line.add(25));
    EXPECT_FALSE(line.add(5));
    EXPECT_TRUE(line.add());
    EXPECT_EQ(line.total(), 40U);
}

TEST(KeyedRateLimiter, AllowsAKeyOncePerWindow) {
    KeyedRateLimiter limiter;
    EXPECT_TRUE(limiter.allow({1, 0}, kStart));
    EXPECT_TRUE(limiter.allow({1, 1000}, kStart));
    // An entry expires only when it is older than the interval, so exactly 35ms is still too
    // early.
    EXPECT_FALSE(limiter.allow({1, 0}, kStart + 35ms));
    EXPECT_TRUE(limiter.allow({1, 0}, kStart + 35ms + 1ns));
}

TEST(KeyedRateLimiter, RefusesNewKeysWhenFull) {
    KeyedRateLimiter limiter;
    for (std::uint64_t frame = 0; frame < 256; ++frame) ASSERT_TRUE(limiter.allow({frame, 0}, kStart));
    EXPECT_FALSE(limiter.allow({256, 0}, kStart + 10ms));
    // All 256 entries are now older than 35ms and make room.
    EXPECT_TRUE(limiter.allow({256, 0}, kStart + 36ms));
}

TEST(PerKeyRateLimiter, FloodOfNewKeysBlocksOnlyNewKeysForOneSecond) {
    PerKeyRateLimiter<int> limiter(2);
    EXPECT_TRUE(limiter.allow(0, kStart));
    // Together with key 0, these keys take all 100,000 places.
    for (int key = 1; key < 100'000; ++key) EXPECT_TRUE(limiter.allow(key, kStart + 1ms));
    EXPECT_FALSE(limiter.allow(-1, kStart + 1ms));
    EXPECT_TRUE(limiter.would_allow(0, kStart + 1ms));
    EXPECT_TRUE(limiter.allow(0, kStart + 1ms)) << "known keys keep their full share";
    EXPECT_FALSE(limiter.would_allow(0, kStart + 1ms));
    EXPECT_FALSE(limiter.allow(0, kStart + 1ms));
    // The windows of the old keys are over, so the sweep removes them before the new key is looked
    // up.
    EXPECT_TRUE(limiter.allow(-1, kStart + 2s));
}

TEST(RequestCoalescer, KeepsTheNewestRequestUntilItIsDue) {
    RequestCoalescer<int> coalescer(250ms);
    EXPECT_EQ(coalescer.request(kStart, 1), 1);
    EXPECT_EQ(coalescer.request(kStart + 100ms, 2), std::nullopt);
    EXPECT_EQ(coalescer.request(kStart + 200ms, 3), std::nullopt);
    // The interval counts from the request applied at `kStart`. The refused ones don't restart it,
    // and 3 has replaced 2.
    EXPECT_EQ(coalescer.poll(kStart + 249ms), std::nullopt);
    EXPECT_EQ(coalescer.poll(kStart + 250ms), 3);
    EXPECT_EQ(coalescer.poll(kStart + 900ms), std::nullopt);
    EXPECT_EQ(coalescer.coalesced(), 2u);
}

TEST(RequestCoalescer, DelaysASettlingRequestLonger) {
    RequestCoalescer<int> coalescer(250ms);
    coalescer.defer_for_settle(kStart, 1);
    EXPECT_EQ(coalescer.poll(kStart + 699ms), std::nullopt);
    // Replaces the time as well as the value: the request is now due at 699 + 250 = 949ms, not at
    // 700ms.
    coalescer.defer(kStart + 699ms, 2);
    EXPECT_EQ(coalescer.poll(kStart + 700ms), std::nullopt);
    EXPECT_EQ(coalescer.poll(kStart + 949ms), 2);
}

TEST(CooldownGate, RefusedRequestPassesAfterTheCooldown) {
    CooldownGate gate(250ms);
    EXPECT_TRUE(gate.try_pass(kStart));
    // The interval is over, but nothing has been refused yet that could be pending.
    EXPECT_FALSE(gate.take_pending(kStart + 300ms));
    EXPECT_FALSE(gate.try_pass(kStart + 100ms));
    EXPECT_FALSE(gate.take_pending(kStart + 249ms));
    EXPECT_TRUE(gate.take_pending(kStart + 250ms));
    EXPECT_FALSE(gate.take_pending(kStart + 800ms));
}

TEST(FramePacingBucket, AllowsTheTargetRateAndOneExtraFrameAfterAPause) {
    FramePacingBucket bucket;
    EXPECT_TRUE(bucket.take(kStart, 33333us));
    // The first frame leaves 0.75 of the initial 1.75 tokens, which is less than a whole one.
    EXPECT_FALSE(bucket.take(kStart, 33333us));
    int admitted = 0;
    // One second adds about 30 tokens to the 0.75 left, which is enough for 30 frames but not for
    // 31.
    for (Duration at = 1ms; at <= 1s; at += 1ms) admitted += bucket.take(kStart + at, 33333us);
    EXPECT_EQ(admitted, 30);

    Instant later = kStart + 10s;
    EXPECT_TRUE(bucket.take(later, 33333us));
    EXPECT_FALSE(bucket.take(later, 33333us));
    // The pause fills the bucket only to 1.75, and one frame leaves 0.75. Another 10ms add 0.3,
    // which makes 1.05.
    EXPECT_TRUE(bucket.take(later + 10ms, 33333us));
}

}  // namespace
}  // namespace quillomar::base
