#include "client/video/decoder_monitor.h"

#include <gtest/gtest.h>

namespace quillomar::client {
namespace {

using Kind = DecoderFailure::Kind;

struct DecoderMonitorTest : ::testing::Test {
    DecoderMonitor monitor;
    Instant now{1h};

    /// Feeds `frames` frames at this interval, and simulates this many decoded pictures and errors. Returns
    /// the first problem.
    std::optional<DecoderFailure> feed(int frames, Duration interval, int pictures, int errors = 0) {
        for (int i = 0; i < frames; ++i, now += interval) {
            if (auto failure = monitor.record_fed(now)) return failure;
            if (i < errors) monitor.error_counted();
            if (i % 4 == 3 && pictures-- > 0) monitor.output_arrived();
        }
        return std::nullopt;
    }
};

TEST_F(DecoderMonitorTest, EvaluatesWindowsOfThreeSeconds) {
    struct Case {
        int pictures;
        int errors;
        std::optional<Kind> expected;
    };
    for (const Case& one : {Case{10, 0, Kind::Swallowing}, Case{10, 3, Kind::Erroring}, Case{10, 2, {}}}) {
        monitor = {};
        monitor.codec_switched(VideoCodec::H265);
        const auto failure = feed(41, 75ms, one.pictures, one.errors);
        ASSERT_EQ(failure.has_value(), one.expected.has_value()) << one.errors;
        if (!failure) continue;
        EXPECT_EQ(failure->kind, *one.expected);
        EXPECT_EQ(failure->elapsed, 3s);
        EXPECT_EQ(failure->fed, 40u);
        EXPECT_EQ(failure->decoded, 10u);
    }
}

TEST_F(DecoderMonitorTest, DetectsWhenFramesStop) {
    monitor.codec_switched(VideoCodec::H264);
    EXPECT_FALSE(feed(29, 100ms, 0)) << "a codec may need time before its first frame";
    monitor.codec_switched(VideoCodec::H264);
    monitor.output_arrived();
    const auto stalled = feed(30, 80ms, 0);
    ASSERT_TRUE(stalled);
    EXPECT_EQ(stalled->kind, Kind::Stalled);
    EXPECT_EQ(stalled->fed, 20u);
    EXPECT_EQ(stalled->elapsed, 1600ms);
    EXPECT_FALSE(stalled->repeated);

    monitor.codec_switched(VideoCodec::Vp9);
    monitor.codec_switched(VideoCodec::H264);
    EXPECT_TRUE(feed(30, 80ms, 0)->repeated) << "failures of a codec are remembered";
}

}  // namespace
}  // namespace quillomar::client
