#include "app/core/connect/reconnect_limiter.h"

#include <gtest/gtest.h>

namespace quillomar::app::testing {
namespace {

using namespace std::chrono_literals;

TEST(ReconnectLimiter, AllowsThreeAttemptsInFiveMinutes) {
    ReconnectLimiter limiter;
    const ReconnectLimiter::Time now{};
    for (const auto at : {0s, 10s, 20s}) EXPECT_TRUE(limiter.allow_reconnect_start("a", now + at));
    EXPECT_FALSE(limiter.allow_reconnect_start("a", now + 299s));
    EXPECT_TRUE(limiter.allow_reconnect_start("b", now + 299s));
    EXPECT_TRUE(limiter.allow_reconnect_start("a", now + 300s));
    EXPECT_FALSE(limiter.allow_reconnect_start("a", now + 301s));
    limiter.clear_reconnect_history("a");
    EXPECT_TRUE(limiter.allow_reconnect_start("a", now + 302s));
}

}  // namespace
}  // namespace quillomar::app::testing
