#pragma once

#include <cstddef>
#include <cstdint>

namespace quillomar::platform {

/// The X server's pixel format: the number of bytes, and a bit mask for each colour.
struct XPixelLayout {
    std::size_t bytes;
    std::uint32_t red;
    std::uint32_t green;
    std::uint32_t blue;
};

/// Converts a row of pixels to B, G, R, 255.
void write_bgra(const XPixelLayout& layout, const std::uint8_t* pixels, std::size_t count,
                std::uint8_t* bgra);

/// Draws one pixel with premultiplied alpha (0xAARRGGBB) over a B, G, R, 255 pixel.
void blend_argb(std::uint32_t argb, std::uint8_t* bgra);

}  // namespace quillomar::platform
