#include "host/session/replacement_attempts.h"

#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

constexpr std::uint64_t kConnection = 7;

TEST(ReplacementAttempts, EachFailureDoublesTheDelayUpToOneSecond) {
    ReplacementAttempts attempts;
    const auto source = base::IpAddress::v4(192, 0, 2, 1);
    Instant now = Instant() + 1h;
    EXPECT_FALSE(attempts.required_delay(kConnection, source, now));
    for (Duration wait : {25ms, 50ms, 100ms, 200ms, 400ms, 800ms, 1000ms, 1000ms}) {
        attempts.failed(kConnection, source, now);
        EXPECT_EQ(attempts.required_delay(kConnection, source, now), wait);
        EXPECT_FALSE(attempts.required_delay(kConnection, base::IpAddress::v4(192, 0, 2, 2), now));
        now += wait;
        EXPECT_FALSE(attempts.required_delay(kConnection, source, now));
    }
    attempts.succeeded(kConnection, source);
    attempts.failed(kConnection, source, now);
    EXPECT_EQ(attempts.required_delay(kConnection, source, now), 25ms);
}

}  // namespace
}  // namespace quillomar::host
