/*
 * Compares the scaler byte by byte with a slow reference that uses integers only. The frames are
 * random noise, so that a wrong weight or a shifted pixel is likely to alter the result. A scaler
 * remembers its last frame and may copy rows from it; the helper therefore creates a new one per
 * call, and one test reuses a scaler on purpose to show that both ways agree.
 */
#include "codec/picture_scaling.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace quillomar::codec {
namespace {

platform::CapturedFrame random_frame(Size size) {
    // Shared by all calls, so two frames of the same size still get different pixels.
    static std::mt19937 random(3);
    Bytes pixels(std::size_t{4} * size.width * size.height);
    for (auto& byte : pixels) byte = static_cast<std::uint8_t>(random());
    return {.pixels = std::make_shared<const Bytes>(std::move(pixels)),
            .width = size.width,
            .height = size.height,
            .captured_at_us = 77,
            .dirty_rects = std::vector<platform::DirtyRect>(),
            .cursor_position = std::pair(static_cast<std::int32_t>(size.width) - 1, -5)};
}

// Without a previous frame, nothing can be copied and each row is computed.
auto downsample_bgra(const platform::CapturedFrame& frame, Size target) {
    return FrameScaler().downsample_bgra(frame, target);
}

/// Returns the overlap of a source pixel and a scaled one, in units of 1/target of a source pixel.
std::uint64_t overlap(std::uint64_t source, std::uint64_t target, std::uint64_t from, std::uint64_t to) {
    // Multiplying each position by the other length puts both pixels on one grid. For 3 source and
    // 2 scaled pixels, source pixel 1 spans 2 to 4 and scaled pixel 0 spans 0 to 3, so they share
    // 1 unit.
    const std::uint64_t begin = std::max(source * to, target * from);
    const std::uint64_t end = std::min(source * (to + 1), target * (from + 1));
    // Pixels that don't touch have `end` before `begin`, and the unsigned difference would wrap
    // around.
    return end > begin ? end - begin : 0;
}

Bytes plainly_scaled(const platform::CapturedFrame& frame, Size target) {
    Bytes scaled;
    for (std::uint32_t y = 0; y < target.height; ++y) {
        for (std::uint32_t x = 0; x < target.width; ++x) {
            for (std::uint32_t channel = 0; channel < 4; ++channel) {
                std::uint64_t sum = 0;
                for (std::uint32_t row = 0; row < frame.height; ++row) {
                    const std::uint64_t down = overlap(frame.height, target.height, row, y);
                    for (std::uint32_t column = 0; down > 0 && column < frame.width; ++column) {
                        sum += down * overlap(frame.width, target.width, column, x) *
                               (*frame.pixels)[4 * (row * frame.width + column) + channel];
                    }
                }
                // The overlaps along an axis add up to the source length, so the weights of a
                // scaled pixel add up to the number of source pixels. The division drops the
                // fraction, as the scaler must do too.
                scaled.push_back(static_cast<std::uint8_t>(sum / (frame.pixels->size() / 4)));
            }
        }
    }
    return scaled;
}

TEST(PictureScaling, EachPixelIsTheExactMeanOfItsSourceArea) {
    // Covers sides with and without a common divisor, a single pixel as the mean of all, scaling
    // along one axis only, enough rows for several threads, and an unchanged size.
    const std::pair<Size, Size> cases[] = {
        {{12, 8}, {8, 4}},    {{37, 23}, {16, 22}}, {{9, 9}, {1, 1}},   {{5, 4}, {5, 3}},
        {{3, 300}, {2, 259}}, {{1, 1}, {1, 1}},     {{64, 2}, {64, 1}},
    };
    for (auto [size, target] : cases) {
        const auto frame = random_frame(size);
        const auto scaled = downsample_bgra(frame, target).value();
        EXPECT_EQ(*scaled.pixels, plainly_scaled(frame, target)) << base::debug(size) << base::debug(target);
    }
    // A white frame stays white, regardless of rounding.
    auto white = random_frame({1921, 1081});
    white.pixels = std::make_shared<const Bytes>(white.pixels->size(), 255);
    const auto scaled = downsample_bgra(white, {1278, 720}).value();
    // The sides have no common divisor, so the scaler multiplies by the inexact reciprocal of 1921
    // * 1081. A product slightly below 255 would be cut to 254.
    EXPECT_EQ(std::ranges::count(*scaled.pixels, 255), 1278 * 720 * 4);
}

TEST(PictureScaling, ScalesTheMetadataOfTheFrame) {
    const auto scaled = downsample_bgra(random_frame({100, 50}), {50, 20}).value();
    EXPECT_EQ((Size{scaled.width, scaled.height}), (Size{50, 20}));
    EXPECT_EQ(scaled.captured_at_us, 77U);
    EXPECT_EQ(scaled.dirty_rects, std::nullopt);
    // The cursor starts at (99, -5): 99 * 50 / 100 is cut to 49, and -5 * 20 / 50 gives -2, still
    // outside the picture.
    EXPECT_EQ(scaled.cursor_position, std::pair(49, -2));
}

TEST(PictureScaling, ReusedScalerGivesTheSameResultsAsANewOne) {
    FrameScaler scaler;
    auto frame = random_frame({40, 300});
    const auto first = scaler.downsample_bgra(frame, {20, 200}).value();
    // Compares the pointers: the same source buffer must yield the same scaled buffer.
    EXPECT_EQ(scaler.downsample_bgra(frame, {20, 200}).value().pixels, first.pixels);

    Bytes changed = *frame.pixels;
    // The first byte of row 100, which contributes to the scaled rows 66 and 67 when 300 rows
    // become 200. The last byte of the picture affects scaled row 199.
    changed[4 * 40 * 100] ^= 0xFF;
    changed.back() ^= 0xFF;
    frame.pixels = std::make_shared<const Bytes>(changed);
    // The first target equals the previous one, so rows can be reused. The others change the
    // target, which rules that out, and {40, 300} passes the source pixels through.
    for (Size target : {Size{20, 200}, Size{10, 150}, Size{40, 300}, Size{40, 299}}) {
        EXPECT_EQ(*scaler.downsample_bgra(frame, target).value().pixels,
                  *downsample_bgra(frame, target).value().pixels);
    }
    const auto other = random_frame({50, 240});
    EXPECT_EQ(*scaler.downsample_bgra(other, {40, 239}).value().pixels,
              *downsample_bgra(other, {40, 239}).value().pixels);
}

TEST(PictureScaling, ReportsUnsupportedSizes) {
    auto frame = random_frame({1920, 16});
    const std::string prefix = "per-controller downsample: ";
    EXPECT_EQ(downsample_bgra(frame, {0, 16}).error(), prefix + "downsample dimensions must be non-zero");
    EXPECT_EQ(downsample_bgra(frame, {1920, 17}).error(),
              prefix + "downsample cannot upscale: src (1920, 16) -> dst (1920, 17)");
    // The buffer still has 16 rows, 1920 * 16 * 4 = 122880 bytes, while 15 rows take 115200.
    frame.height = 15;
    EXPECT_EQ(downsample_bgra(frame, {16, 15}).error(),
              prefix + "BGRA pixel buffer length 122880 != expected 115200");
}

}  // namespace
}  // namespace quillomar::codec
