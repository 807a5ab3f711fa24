/*
 * Asks for 1000 lines at the same instant, and checks the report a second later.
 */
#include "base/rate_limited_log.h"

#include <gtest/gtest.h>

namespace quillomar::base {
namespace {

TEST(RateLimitedLog, CountsSuppressedLines) {
    RateLimitedLog log("daemon");
    const Instant now = monotonic_now();
    int allowed = 0;
    for (int i = 0; i < 1000; ++i) allowed += log.allows_line(now);
    EXPECT_EQ(allowed, 10);
    ::testing::internal::CaptureStderr();
    EXPECT_TRUE(log.allows_line(now + 1s));
    EXPECT_TRUE(log.allows_line(now + 1s));
    // 1000 calls less the 10 allowed ones make 990. The second allowed line adds no report.
    EXPECT_EQ(::testing::internal::GetCapturedStderr(), "[daemon] 990 more lines were suppressed\n");
}

}  // namespace
}  // namespace quillomar::base
