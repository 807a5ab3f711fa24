/*
 * Converts whole frames or parts of them between BGRA and planar YUV, row by row. The public
 * functions work out where each row starts in every plane and leave the arithmetic to small row
 * functions. These read pixels as little-endian words and keep intermediate values within 16 bits,
 * so their constants and integer types belong together. Planes are written without gaps, whereas
 * decoder output is read with its own strides. Only the conversion to the screen is spread over
 * threads.
 */
#include "codec/colour.h"

#include <algorithm>
#include <cstring>

#include "base/parallel_for.h"
#include "base/vectorized.h"

// The loops are written so that the compiler can vectorize them: 16-bit arithmetic wherever it is exact,
// whole words per pixel, no branches.
namespace quillomar::codec {
namespace {

using std::int16_t;
using std::size_t;
using std::uint16_t;
using std::uint32_t;
using std::uint64_t;
using std::uint8_t;

// memcpy permits any alignment and avoids aliasing problems. On a little-endian machine, the first
// byte, blue, becomes the lowest.
template <typename Word>
Word load(const uint8_t* at) {
    Word word;
    std::memcpy(&word, at, sizeof word);
    return word;
}

/// Converts a value that is known to fit into 16 bits.
template <typename Number>
[[gnu::always_inline]] inline int16_t narrow(Number value) {
    // A value that doesn't fit would wrap silently, so check the extremes of a formula before
    // changing its constants.
    return static_cast<int16_t>(value);
}

// The sum needs the unsigned type: white gives 220 * 255 + 128 = 56228, which exceeds int16_t.
// Shifted, that is 219, and adding 16 gives 235, the top of the limited range. Black gives 16.
uint8_t luma(uint16_t r, uint16_t g, uint16_t b) {
    return static_cast<uint8_t>((static_cast<uint16_t>(66 * r + 129 * g + 25 * b + 128) >> 8) + 16);
}
// The weights add up to 0, so every grey gives 128. The sum stays between -28432 and 28688, which
// fits into int16_t, and the result between 16 and 240.
uint8_t blue_difference(int16_t r, int16_t g, int16_t b) {
    return static_cast<uint8_t>((narrow(-38 * r - 74 * g + 112 * b + 128) >> 8) + 128);
}
uint8_t red_difference(int16_t r, int16_t g, int16_t b) {
    return static_cast<uint8_t>((narrow(112 * r - 94 * g - 18 * b + 128) >> 8) + 128);
}

VECTORIZED void luma_row(const uint8_t* __restrict bgra, size_t width, uint8_t* __restrict y) {
    for (size_t x = 0; x < width; ++x) {
        const auto blue_green = load<uint16_t>(bgra + 4 * x);
        // The second word holds red and alpha, and the mask removes alpha.
        y[x] = luma(load<uint16_t>(bgra + 4 * x + 2) & 0xFF, blue_green >> 8, blue_green & 0xFF);
    }
}

VECTORIZED void chroma_row(const uint8_t* __restrict bgra, size_t width, uint8_t* __restrict u,
                           uint8_t* __restrict v) {
    for (size_t x = 0; x < width; ++x) {
        const auto pixel = load<uint32_t>(bgra + 4 * x);
        const int16_t r = narrow(pixel >> 16 & 0xFF);
        const int16_t g = narrow(pixel >> 8 & 0xFF);
        const int16_t b = narrow(pixel & 0xFF);
        u[x] = blue_difference(r, g, b);
        v[x] = red_difference(r, g, b);
    }
}

/// Computes one U and one V sample for each square of 2 x 2 pixels. Each word holds the sums of two 8-bit
/// channels in 16 bits each: blue and red in one word, green in the other.
VECTORIZED void chroma_of_two_rows(const uint8_t* __restrict upper, const uint8_t* __restrict lower,
                                   size_t samples, uint8_t* __restrict u, uint8_t* __restrict v) {
    constexpr uint64_t kEvenBytes = 0x00FF00FF00FF00FF;
    for (size_t x = 0; x < samples; ++x) {
        const auto above = load<uint64_t>(upper + 8 * x);
        const auto below = load<uint64_t>(lower + 8 * x);
        // Each 64-bit word holds two neighbouring pixels. Masking leaves a spare byte above each
        // channel, so adding the rows can't carry into the next one.
        const uint64_t blue_red = (above & kEvenBytes) + (below & kEvenBytes);
        const uint64_t green = (above >> 8 & kEvenBytes) + (below >> 8 & kEvenBytes);
        // Adds the right pixel to the left one. Each sum of four samples is at most 1020 and still
        // fits into its 16 bits.
        const auto blue_red_sum = static_cast<uint32_t>(blue_red + (blue_red >> 32));
        const auto green_sum = static_cast<uint32_t>(green + (green >> 32));
        // Red lies in the upper half, so the shift is 16 bits to move it down and 2 to divide by
        // four. The mean is rounded down: 10, 11, 12 and 14 give 47 >> 2 = 11.
        const int16_t r = narrow(blue_red_sum >> 18);
        // The upper half holds the sum of the alpha values, which must be masked out.
        const int16_t g = narrow((green_sum & 0xFFFF) >> 2);
        const int16_t b = narrow((blue_red_sum & 0xFFFF) >> 2);
        u[x] = blue_difference(r, g, b);
        v[x] = red_difference(r, g, b);
    }
}

VECTORIZED void split_pairs(const uint8_t* __restrict pairs, size_t count, uint8_t* __restrict first,
                            uint8_t* __restrict second) {
    for (size_t x = 0; x < count; ++x) {
        first[x] = pairs[2 * x];
        second[x] = pairs[2 * x + 1];
    }
}

VECTORIZED void double_samples(const uint8_t* __restrict from, size_t count, uint8_t* __restrict to) {
    for (size_t x = 0; x < count; ++x) to[2 * x] = to[2 * x + 1] = from[x];
}

/// Computes
/// blue = (298 y + 516 u + 128) >> 8,
/// green = (298 y - 100 u - 208 v + 128) >> 8,
/// red = (298 y + 409 v + 128) >> 8.
/// Whole multiples of 256 are taken out of the shift, so that the rest fits into 16 bits.
VECTORIZED void bgra_row(const uint8_t* __restrict luma_samples, const uint8_t* __restrict u_samples,
                         const uint8_t* __restrict v_samples, size_t width, uint8_t* __restrict bgra) {
    const auto byte = [](int16_t value) -> uint16_t { return value < 0 ? 0 : value > 255 ? 255 : value; };
    for (size_t x = 0; x < width; ++x) {
        // Luma below 16 counts as black, which keeps y between 0 and 239.
        const int16_t y = narrow(std::max<int>(luma_samples[x], 16) - 16);
        const int16_t u = narrow(u_samples[x] - 128);
        const int16_t v = narrow(v_samples[x] - 128);
        // 298 is 256 + 42, so y itself is added after the shift and only 42 y stays in it. White
        // has y = 219: (42 * 219 + 128) >> 8 is 36, and 219 + 36 = 255.
        const int16_t rest = narrow(42 * y + 128);
        const int16_t blue = narrow(y + 2 * u + (narrow(rest + 4 * u) >> 8));
        // -208 v is split into -256 v, taken out as -v, and +48 v. The shifted part lies between
        // -18716 and 29062.
        const int16_t green = narrow(y - v + (narrow(rest - 100 * u + 48 * v) >> 8));
        const int16_t red = narrow(y + v + (narrow(rest + 153 * v) >> 8));
        // 0xFF00 makes the pixel opaque.
        const uint16_t blue_green = byte(blue) | byte(green) << 8, red_alpha = byte(red) | 0xFF00;
        std::memcpy(bgra + 4 * x, &blue_green, 2);
        std::memcpy(bgra + 4 * x + 2, &red_alpha, 2);
    }
}

}  // namespace

size_t i420_size(uint32_t width, uint32_t height) { return i444_size(width, height) / 2; }
// Starting with size_t keeps the product from overflowing 32 bits.
size_t i444_size(uint32_t width, uint32_t height) { return size_t{3} * width * height; }

void bgra_to_i420(const uint8_t* bgra, uint32_t width, uint32_t height, const platform::DirtyRect& part,
                  uint8_t* i420) {
    const size_t stride = size_t{4} * width;
    uint8_t* u = i420 + size_t{width} * height;
    uint8_t* v = u + size_t{width / 2} * (height / 2);
    // Each pass reads two rows and writes one row of colour samples, so an odd height would touch
    // the row below the part.
    for (size_t row = part.y; row < part.y + part.height; row += 2) {
        const uint8_t* upper = bgra + stride * row + size_t{4} * part.x;
        uint8_t* y = i420 + width * row + part.x;
        // With a width of 1920, the pixel at x = 100, y = 50 belongs to sample 960 * 25 + 50 =
        // 24050.
        const size_t sample = width / 2 * (row / 2) + part.x / 2;
        luma_row(upper, part.width, y);
        luma_row(upper + stride, part.width, y + width);
        chroma_of_two_rows(upper, upper + stride, part.width / 2, u + sample, v + sample);
    }
}

void bgra_to_i444(const uint8_t* bgra, uint32_t width, uint32_t height, const platform::DirtyRect& part,
                  uint8_t* i444) {
    const size_t plane = size_t{width} * height;
    for (size_t row = part.y; row < part.y + part.height; ++row) {
        const size_t begin = width * row + part.x;
        luma_row(bgra + 4 * begin, part.width, i444 + begin);
        chroma_row(bgra + 4 * begin, part.width, i444 + plane + begin, i444 + 2 * plane + begin);
    }
}

void nv12_to_i420(const uint8_t* nv12, uint32_t width, uint32_t height, uint8_t* i420) {
    const size_t pixels = size_t{width} * height;
    std::memcpy(i420, nv12, pixels);
    // NV12 stores U and V alternately after the luma, with one pair for every four pixels.
    split_pairs(nv12 + pixels, pixels / 4, i420 + pixels, i420 + pixels + pixels / 4);
}

void i420_to_i444(const uint8_t* i420, uint32_t width, uint32_t height, uint8_t* i444) {
    const size_t pixels = size_t{width} * height;
    std::memcpy(i444, i420, pixels);
    const uint8_t* from = i420 + pixels;
    uint8_t* to = i444 + pixels;
    // Each pass turns one row of samples into two output rows. The first half of the passes fills
    // the U plane and the second half the V plane.
    for (uint32_t row = 0; row < height; ++row) {  // U and V planes, each with half the height
        double_samples(from, width / 2, to);
        std::memcpy(to + width, to, width);
        from += width / 2;
        to += size_t{2} * width;
    }
}

void planes_to_bgra(const DecodedPlanes& planes, uint8_t* bgra) {
    const size_t width = planes.width;
    // Each thread writes only its own range of screen rows, so no locking is needed.
    base::parallel_for(planes.height, base::min_rows_per_thread(width), [&](size_t first, size_t last) {
        // One buffer per range holds a row of doubled U samples, then one of V. Each half has
        // width + 1 bytes because odd widths round up: for 5 pixels, 3 samples become 6 bytes.
        Bytes doubled(planes.full_chroma ? 0 : 2 * (width + 1));
        for (size_t row = first; row < last; ++row) {
            // Signed like the strides, so that the products below aren't computed in unsigned
            // arithmetic.
            const auto line = static_cast<std::ptrdiff_t>(row);
            const uint8_t* u = planes.u + planes.u_stride * (planes.full_chroma ? line : line / 2);
            const uint8_t* v = planes.v + planes.v_stride * (planes.full_chroma ? line : line / 2);
            if (!planes.full_chroma) {
                double_samples(u, (width + 1) / 2, doubled.data());
                double_samples(v, (width + 1) / 2, doubled.data() + width + 1);
                u = doubled.data();
                v = u + width + 1;
            }
            bgra_row(planes.y + planes.y_stride * line, u, v, width, bgra + 4 * width * row);
        }
    });
}

}  // namespace quillomar::codec
