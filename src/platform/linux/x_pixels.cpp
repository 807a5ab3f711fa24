#include "platform/linux/x_pixels.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "base/vectorized.h"

namespace quillomar::platform {
namespace {

VECTORIZED void make_opaque(const std::uint8_t* pixels, std::size_t count, std::uint8_t* bgra) {
    for (std::size_t i = 0; i < count; ++i) {
        std::uint32_t pixel;
        std::memcpy(&pixel, pixels + 4 * i, sizeof pixel);
        pixel |= 0xFF000000;
        std::memcpy(bgra + 4 * i, &pixel, sizeof pixel);
    }
}

std::uint8_t channel(std::uint32_t pixel, std::uint32_t mask) {
    if (mask == 0) return 0;
    const std::uint64_t highest = mask >> std::countr_zero(mask);
    return static_cast<std::uint8_t>(((pixel & mask) >> std::countr_zero(mask)) * 255 / highest);
}

}  // namespace

void write_bgra(const XPixelLayout& layout, const std::uint8_t* pixels, std::size_t count,
                std::uint8_t* bgra) {
    if (layout.bytes == 4 && layout.red == 0xFF0000 && layout.green == 0xFF00 && layout.blue == 0xFF) {
        make_opaque(pixels, count, bgra);
        return;
    }
    for (std::size_t i = 0; i < count; ++i) {
        std::uint32_t pixel = 0;
        std::memcpy(&pixel, pixels + layout.bytes * i, layout.bytes);
        bgra[4 * i] = channel(pixel, layout.blue);
        bgra[4 * i + 1] = channel(pixel, layout.green);
        bgra[4 * i + 2] = channel(pixel, layout.red);
        bgra[4 * i + 3] = 255;
    }
}

void blend_argb(std::uint32_t argb, std::uint8_t* bgra) {
    const std::uint32_t shine_through = 255 - (argb >> 24);
    for (int i = 0; i < 3; ++i) {
        const std::uint32_t over = argb >> (8 * i) & 255;
        bgra[i] = static_cast<std::uint8_t>(std::min(over + bgra[i] * shine_through / 255, 255u));
    }
}

}  // namespace quillomar::platform
