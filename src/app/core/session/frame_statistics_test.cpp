#include "app/core/session/frame_statistics.h"

#include <gmock/gmock.h>

namespace quillomar::app {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

TEST(FrameStatisticsTest, ReturnsRatesAndLogsEveryFiveSeconds) {
    std::vector<std::string> lines, warnings;
    FrameStatisticsSampler sampler([&](const std::string& line) { lines.push_back(line); },
                                   [&](const std::string& line) { warnings.push_back(line); });
    const Instant start{};
    bridge::VideoReceiveStats stats{};
    stats.codec = "VP9";
    const auto sample = [&](Duration at, std::int64_t frames) {
        stats.frames_received = stats.frames_to_display = frames;
        return sampler.sample_frame_statistics(stats, start + at, "texture");
    };
    EXPECT_FALSE(sample(0s, 300));
    stats.decoder_issues = 2;
    stats.decoder_issue = "late";
    EXPECT_DOUBLE_EQ(sample(4900ms, 398).value().received_fps, 20);
    EXPECT_THAT(lines, IsEmpty());
    EXPECT_DOUBLE_EQ(sample(5s, 600).value().to_display_fps, 2020);
    EXPECT_THAT(
        lines,
        ElementsAre(
            "frames/s over 5.0s: received=60.0 decoded=0.0 to_display=60.0 superseded=0.0 drop_key_wait=0.0 drop_queue_full=0.0 · codec=VP9 0x0 decode_us=0 rx_kbps=0 nack=0 incomplete=0 gap_held=0 gap_gave_up=0 late=0 decoder_issues=2 path=texture"));
    EXPECT_THAT(warnings, ElementsAre("decoder issue #2: late"));

    // Neither a picture that doesn't change nor reset counters are logged.
    EXPECT_TRUE(sample(10s, 600));
    EXPECT_FALSE(sample(16s, 5));
    EXPECT_EQ(lines.size(), 1U);
}

}  // namespace
}  // namespace quillomar::app
