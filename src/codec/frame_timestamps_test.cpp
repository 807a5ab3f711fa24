#include "codec/frame_timestamps.h"

#include <gtest/gtest.h>

namespace quillomar::codec {
namespace {

TEST(FrameTimestamps, AreAtLeastOneFrameIntervalApart) {
    FrameTimestamps times(60);
    const auto at = [&](std::uint64_t captured_ms) {
        platform::CapturedFrame frame;
        frame.captured_at_us = captured_ms * 1000;
        return times.next(frame);
    };
    EXPECT_EQ(at(1000), 1000);
    EXPECT_EQ(at(1000), 1016) << "the same frame again";
    EXPECT_EQ(at(1017), 1032) << "a change right after it";
    EXPECT_EQ(at(1034), 1048);
    EXPECT_EQ(at(1100), 1100);

    EXPECT_EQ(at(500), 1116) << "the clock was set back";
    EXPECT_EQ(at(600), 1200);
}

}  // namespace
}  // namespace quillomar::codec
