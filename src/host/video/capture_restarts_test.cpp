/*
 * Checks that two restarts reach the limit and that only 30 unbroken seconds of frames clear it.
 */
#include "host/video/capture_restarts.h"

#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

TEST(CaptureRestarts, AreForgivenAfter30SecondsWithoutAGap) {
    CaptureRestarts restarts;
    Instant now = Instant() + 1h;
    restarts.restarted();
    restarts.restarted();
    EXPECT_TRUE(restarts.exhausted());

    auto frames_for = [&](Duration time) {
        for (const Instant end = now + time; now < end; now += 1s) restarts.frame_taken(now);
    };
    frames_for(29s);
    now += 4s;
    frames_for(30s);
    EXPECT_TRUE(restarts.exhausted()) << "the gap restarted the 30 seconds";
    // The loop leaves out its end, so the frame exactly 30 seconds after the gap comes only here.
    frames_for(1s);
    EXPECT_FALSE(restarts.exhausted());
}

}  // namespace
}  // namespace quillomar::host
