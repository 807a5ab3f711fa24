#include "host/link/pacing_schedule.h"

#include <gtest/gtest.h>

#include <vector>

namespace quillomar::host {
namespace {

TEST(PacingSchedule, SendsPacketsEvenlyAndUpToAMillisecondEarly) {
    const Instant start{};
    Instant now = start;
    PacingSchedule schedule(start);
    std::vector<int> runs = {0};
    for (int i = 0; i < 100; ++i) {
        if (schedule.must_wait(now)) {
            now = schedule.next_due();
            runs.push_back(0);
        }
        schedule.sent(1400, now, 6'000'000);
        ++runs.back();
    }
    EXPECT_EQ(runs, std::vector<int>(20, 5));
    EXPECT_NEAR(std::chrono::duration<double>(now - start).count(), 0.0222, 0.0002);

    now += 1h;
    schedule.sent(1400, now, 6'000'000);
    EXPECT_FALSE(schedule.must_wait(now));
    EXPECT_GT(schedule.next_due(), now) << "a late pacer doesn't catch up in a burst";
}

}  // namespace
}  // namespace quillomar::host
