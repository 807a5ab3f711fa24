#pragma once

#include <cstddef>
#include <cstdint>

#include "base/bytes.h"
#include "platform/captured_frame.h"

/// Between the screen's pixels (B, G, R, A) and the codecs' planes: BT.601, limited range, in whole numbers,
/// so that the same picture gives the same bytes everywhere.
namespace quillomar::codec {

/// A picture in planes, one after the other without gaps: Y, U, V. Both sides are even where the colours have
/// half the resolution.
std::size_t i420_size(std::uint32_t width, std::uint32_t height);
std::size_t i444_size(std::uint32_t width, std::uint32_t height);

/// Only a part of the picture is converted. With half the resolution its place and sides are even, and a
/// colour sample is made from the mean of its four pixels.
void bgra_to_i420(const std::uint8_t* bgra, std::uint32_t width, std::uint32_t height,
                  const platform::DirtyRect& part, std::uint8_t* i420);
void bgra_to_i444(const std::uint8_t* bgra, std::uint32_t width, std::uint32_t height,
                  const platform::DirtyRect& part, std::uint8_t* i444);

void nv12_to_i420(const std::uint8_t* nv12, std::uint32_t width, std::uint32_t height, std::uint8_t* i420);
void i420_to_i444(const std::uint8_t* i420, std::uint32_t width, std::uint32_t height, std::uint8_t* i444);

/// A decoder's picture. The colour planes have half the sides, rounded up, or with `full_chroma` the whole.
struct DecodedPlanes {
    const std::uint8_t* y;
    const std::uint8_t* u;
    const std::uint8_t* v;
    std::ptrdiff_t y_stride;
    std::ptrdiff_t u_stride;
    std::ptrdiff_t v_stride;
    std::uint32_t width;
    std::uint32_t height;
    bool full_chroma;
};
/// Large pictures on several threads.
void planes_to_bgra(const DecodedPlanes& planes, std::uint8_t* bgra);

}  // namespace quillomar::codec
