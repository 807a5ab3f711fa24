#include "app/core/session/frame_size_guard.h"

#include <gtest/gtest.h>

#include "app/core/session/display_mode.h"

namespace quillomar::app {
namespace {

TEST(FrameSizeGuardTest, RejectsFramesOfTheOldSizeForTwoSeconds) {
    const QSize before(1920, 1080), after(2560, 1440);
    const Instant start{};
    FrameSizeGuard guard;
    guard.expect_display_size(after, start);
    EXPECT_FALSE(guard.accept_frame_size(before, false, start + 1999ms));
    EXPECT_TRUE(guard.accept_frame_size(after, false, start + 1999ms));
    EXPECT_TRUE(guard.accept_frame_size(before, false, start + 1999ms))
        << "frames of the new size have arrived";
    guard.expect_display_size(after, start);
    EXPECT_TRUE(guard.accept_frame_size(before, false, start + 2s));
    guard.expect_display_size(after, start);
    EXPECT_TRUE(guard.accept_frame_size(before, true, start));
}

}  // namespace
}  // namespace quillomar::app
