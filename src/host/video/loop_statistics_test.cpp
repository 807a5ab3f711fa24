#include "host/video/loop_statistics.h"

#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

TEST(StageTimer, MeasuresTheTimeOfEachStage) {
    Instant now{1h};
    StageTimer timer(now);
    for (int i = 0; i < 10; ++i) {
        timer.enter(LoopStage::Audio, now);
        timer.enter(LoopStage::CaptureWait, now += 1ms);
        timer.enter(LoopStage::Submit, now += 150ms);
        now += 49ms;
    }
    timer.add({.frames_sent = 20, .frames_failed = 0, .bytes_sent = 204'800, .slept_us = 50'000});
    EXPECT_EQ(timer.summary(now),
              "ms-per-second: other=0 audio=5 drain=0 housekeeping=0 capture_wait=750 pre_encode=0 "
              "submit=245 collect=0 post_encode=0 pack=0 send=0 (pacer thread, not this loop: "
              "pace_sleep=25) iterations=5.0/s sent_payload_kB=100/s");
    const std::string next = timer.summary(now + 200us);
    EXPECT_NE(next.find(" submit=200 "), std::string::npos) << next;
    EXPECT_NE(next.find("iterations=0.0/s"), std::string::npos) << next;
}

TEST(FpsWindow, ReportsTheRateOfEachStep) {
    const Instant start{1h};
    FpsWindow window(start);
    window.received = 120;
    window.paced_out = 60;
    window.submitted = window.encoded = window.queued = 60;
    window.collect_none = 2;
    window.collect_none_us = 1'500;
    window.add({.frames_sent = 58, .frames_failed = 2});
    EXPECT_EQ(window.summary(start + 2s),
              "window=2.0s received=60.0/s paced_out=30.0/s submitted=30.0/s encoded=30.0/s queued=30.0/s "
              "sent=29.0/s send_failed=2 collect_none=2 (1.5ms total)");
    EXPECT_EQ(window.received, 0u);
    EXPECT_EQ(window.window_start, start + 2s);
}

TEST(FpsWindow, ReportsThePartialLastWindow) {
    const Instant start{1h};
    FpsWindow window(start);
    window.submitted = 1;
    ::testing::internal::CaptureStderr();
    window.log_remaining(start + 1s);
    EXPECT_EQ(::testing::internal::GetCapturedStderr(), "");
    window.sent = 1;
    ::testing::internal::CaptureStderr();
    window.log_remaining(start + 2s);
    EXPECT_TRUE(::testing::internal::GetCapturedStderr().starts_with(
        "    [fps] final partial window=1.0s received="));
}

}  // namespace
}  // namespace quillomar::host
