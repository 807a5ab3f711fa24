#pragma once

#include <cstddef>
#include <cstdint>

namespace quillomar::platform {

/// How an X server lays out a pixel: its size in bytes, and where each colour lies in it.
struct XPixelLayout {
    std::size_t bytes;
    std::uint32_t red;
    std::uint32_t green;
    std::uint32_t blue;
};

/// Writes a row of pixels as B, G, R, 255.
void write_bgra(const XPixelLayout& layout, const std::uint8_t* pixels, std::size_t count,
                std::uint8_t* bgra);

/// Lays one pixel with multiplied alpha (A, R, G, B from the highest byte on) over a B, G, R, 255 one.
void blend_argb(std::uint32_t argb, std::uint8_t* bgra);

}  // namespace quillomar::platform
