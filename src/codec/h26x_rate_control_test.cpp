/*
 * Plays made-up frame sequences against the rate control on a simulated clock and checks which
 * quantizer it plans, or whether it drops the frame. No real encoder runs: each test states how
 * many blocks changed and how many bytes the frame took. Queued data carries over from one call to
 * the next, so the order of the calls and the jumps of the clock decide the expected numbers.
 */
#include "codec/h26x_rate_control.h"

#include <gmock/gmock.h>

namespace quillomar::codec {
namespace {

/// Simulates an encoder that produces 30 frames per second. The sizes of the changes and of the frames are
/// given, in blocks and bytes.
struct Stream {
    static constexpr std::size_t kBlocks = 8160;
    // 1600 kbit/s are 200,000 bytes per second, so one step of 33 ms is worth 6,600 bytes.
    H26xRateControl rate{kBlocks, {.quality_milli = 670, .target_bitrate_kbps = 1600}};
    std::int64_t now = 0;

    std::optional<int> next(std::size_t changed, std::size_t bytes,
                            H26xRateControl::Need need = H26xRateControl::Need::Optional) {
        const auto plan = rate.plan(now += 33, changed, need);
        // A dropped frame still moves the clock but reports no bytes, so time passes without
        // adding to the queue.
        if (!plan) return std::nullopt;
        rate.encoded(*plan, bytes);
        return plan->quantizer;
    }
};

/// Returns a stream for a network with 400 kbit/s.
Stream on_a_slow_network() {
    Stream stream;
    stream.rate.set(
        {.quality_milli = 670, .target_bitrate_kbps = 450, .max_quantizer = 56, .max_frame_bytes = 5000});
    return stream;
}

TEST(H26xRateControl, SharpensAStillImageAndThenStopsEncoding) {
    Stream stream;
    EXPECT_EQ(stream.next(0, 80'000, H26xRateControl::Need::Keyframe), 29);
    std::vector<int> quantizers;
    for (int i = 0; i < 100; ++i) {
        if (const auto quantizer = stream.next(0, 30'000)) quantizers.push_back(*quantizer);
    }
    // Only four of the 100 calls may produce a frame; the others must return nothing, which shows
    // that sharpening ends at 19.
    EXPECT_THAT(quantizers, ::testing::ElementsAre(26, 23, 20, 19));
    EXPECT_EQ(stream.next(2, 300), 19) << "one typed letter";
    EXPECT_EQ(stream.next(Stream::kBlocks, 60'000), 29) << "switch to another window";
}

TEST(H26xRateControl, ReducesQualityBeforeDroppingFrames) {
    Stream stream;
    stream.next(0, 80'000, H26xRateControl::Need::Keyframe);
    EXPECT_EQ(stream.next(Stream::kBlocks, 60'000), 29);
    EXPECT_EQ(stream.next(Stream::kBlocks, 60'000), 34) << "half a second's worth of data is queued";
}

TEST(H26xRateControl, KeepsTheBitrateButNeverDelaysSmallChanges) {
    Stream stream;
    stream.next(0, 400'000, H26xRateControl::Need::Keyframe);
    EXPECT_TRUE(stream.next(2, 300)) << "two seconds' worth of data is queued";
    std::size_t sent = 0;
    // Offers 9,000,000 bytes in 9.9 seconds, of which about 2,000,000 fit the bitrate, so most of
    // these frames must be dropped.
    for (int i = 0; i < 300; ++i) sent += stream.next(4000, 30'000) ? 30'000 : 0;
    EXPECT_NEAR(static_cast<double>(sent), 10 * 200'000, 250'000);
}

TEST(H26xRateControl, SlowNetworkGetsACoarseImageOfANewPageFirst) {
    Stream stream = on_a_slow_network();
    stream.next(0, 5000, H26xRateControl::Need::Keyframe);
    stream.now += 10'000;
    EXPECT_EQ(stream.next(Stream::kBlocks / 10, 5000), 37) << "one paragraph";
    stream.now += 1000;
    EXPECT_GT(stream.next(Stream::kBlocks, 15'000), 42) << "full page";
    stream.now += 1000;
    EXPECT_EQ(stream.next(0, 5000), 37);
}

TEST(H26xRateControl, SharpensANewPageFromTheTop) {
    Stream stream = on_a_slow_network();
    const auto turn_page = [&] {
        stream.now += 1000;
        return stream.next(Stream::kBlocks, 15'000);
    };
    const auto next_band = [&] {
        // Calls the rate control directly because Stream::next() doesn't return the band. If no
        // frame is planned, value() throws and the test fails.
        const auto plan = stream.rate.plan(stream.now += 200, 0, H26xRateControl::Need::Optional).value();
        stream.rate.encoded(plan, 5000);
        return plan.band;
    };
    stream.next(0, 5000, H26xRateControl::Need::Keyframe);
    const auto quantizer = turn_page();
    next_band();
    // The first band after the page turn was discarded above; this is the second one, which must
    // start further down.
    EXPECT_GT(next_band().top, 0);
    EXPECT_EQ(turn_page(), quantizer);
    EXPECT_EQ(next_band().top, 0);
}

}  // namespace
}  // namespace quillomar::codec
