#include "codec/colour.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace quillomar::codec {
namespace {

Bytes random_bytes(std::size_t size) {
    static std::mt19937 random(7);
    Bytes bytes(size);
    for (auto& byte : bytes) byte = static_cast<std::uint8_t>(random());
    return bytes;
}

struct Yuv {
    int y, u, v;
};

Yuv yuv_of(int r, int g, int b) {
    return {((66 * r + 129 * g + 25 * b + 128) >> 8) + 16, ((-38 * r - 74 * g + 112 * b + 128) >> 8) + 128,
            ((112 * r - 94 * g - 18 * b + 128) >> 8) + 128};
}

/// Returns the mean colour of a square of pixels.
Yuv yuv_at(const Bytes& bgra, std::size_t width, std::size_t x, std::size_t y, std::size_t side) {
    int sums[3] = {};
    for (std::size_t i = 0; i < side * side; ++i) {
        for (int channel = 0; channel < 3; ++channel) {
            sums[channel] += bgra[4 * ((y + i / side) * width + x + i % side) + channel];
        }
    }
    const int area = static_cast<int>(side * side);
    return yuv_of(sums[2] / area, sums[1] / area, sums[0] / area);
}

TEST(Colour, ConvertsBgraToPlanes) {
    for (auto [width, height] :
         {std::pair(16U, 16U), std::pair(70U, 34U), std::pair(2U, 2U), std::pair(258U, 4U)}) {
        const Bytes bgra = random_bytes(std::size_t{4} * width * height);
        const std::size_t pixels = std::size_t{width} * height;
        Bytes half(i420_size(width, height));
        Bytes full(i444_size(width, height));
        bgra_to_i420(bgra.data(), width, height, {0, 0, width, height}, half.data());
        bgra_to_i444(bgra.data(), width, height, {0, 0, width, height}, full.data());
        for (std::size_t i = 0; i < pixels; ++i) {
            const std::size_t x = i % width;
            const std::size_t y = i / width;
            const Yuv own = yuv_at(bgra, width, x, y, 1);
            ASSERT_EQ(half[i], own.y);
            ASSERT_EQ(full[i], own.y);
            ASSERT_EQ(full[pixels + i], own.u);
            ASSERT_EQ(full[2 * pixels + i], own.v);
            const std::size_t sample = y / 2 * (width / 2) + x / 2;
            const Yuv shared = yuv_at(bgra, width, x / 2 * 2, y / 2 * 2, 2);
            ASSERT_EQ(half[pixels + sample], shared.u) << width << " " << x << " " << y;
            ASSERT_EQ(half[pixels + pixels / 4 + sample], shared.v);
        }
    }
}

TEST(Colour, ConvertsPlanesToBgra) {
    for (auto [width, height] :
         {std::pair(64U, 6U), std::pair(33U, 5U), std::pair(1U, 1U), std::pair(301U, 3U)}) {
        for (bool full_chroma : {false, true}) {
            const std::uint32_t chroma_width = full_chroma ? width : (width + 1) / 2;
            const std::uint32_t chroma_height = full_chroma ? height : (height + 1) / 2;
            const Bytes y = random_bytes(std::size_t{width + 5} * height);
            const Bytes u = random_bytes(std::size_t{chroma_width + 3} * chroma_height);
            const Bytes v = random_bytes(std::size_t{chroma_width} * chroma_height);
            Bytes bgra(std::size_t{4} * width * height);
            planes_to_bgra({y.data(), u.data(), v.data(), width + 5, chroma_width + 3, chroma_width, width,
                            height, full_chroma},
                           bgra.data());
            for (std::uint32_t i = 0; i < width * height; ++i) {
                const std::uint32_t step = full_chroma ? 1 : 2;
                const std::uint32_t column = i % width / step;
                const std::uint32_t row = i / width / step;
                const int c = 298 * (std::max<int>(y[i / width * (width + 5) + i % width], 16) - 16) + 128;
                const int du = u[row * (chroma_width + 3) + column] - 128;
                const int dv = v[row * chroma_width + column] - 128;
                ASSERT_EQ(bgra[4 * i], std::clamp((c + 516 * du) >> 8, 0, 255)) << width << " " << i;
                ASSERT_EQ(bgra[4 * i + 1], std::clamp((c - 100 * du - 208 * dv) >> 8, 0, 255));
                ASSERT_EQ(bgra[4 * i + 2], std::clamp((c + 409 * dv) >> 8, 0, 255));
                ASSERT_EQ(bgra[4 * i + 3], 255);
            }
        }
    }
}

TEST(Colour, ConvertsBetweenPlaneLayouts) {
    // Two rows of four Y samples, then the colours of two squares
    const Bytes nv12 = {1, 2, 3, 4, 5, 6, 7, 8, 10, 20, 11, 21};
    Bytes i420(12);
    nv12_to_i420(nv12.data(), 4, 2, i420.data());
    EXPECT_EQ(i420, (Bytes{1, 2, 3, 4, 5, 6, 7, 8, 10, 11, 20, 21}));
    Bytes i444(24);
    i420_to_i444(i420.data(), 4, 2, i444.data());
    EXPECT_EQ(i444, (Bytes{1,  2,  3,  4,  5,  6,  7,  8,  10, 10, 11, 11,
                           10, 10, 11, 11, 20, 20, 21, 21, 20, 20, 21, 21}));
}

}  // namespace
}  // namespace quillomar::codec
