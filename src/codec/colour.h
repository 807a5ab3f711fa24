#pragma once

#include <cstddef>
#include <cstdint>

#include "base/bytes.h"
#include "platform/captured_frame.h"

/// Converts between screen pixels (B, G, R, A) and the planes of the codecs: BT.601, limited range. Uses
/// integer arithmetic, so the result is identical on every machine.
namespace quillomar::codec {

/// Return the size of a video frame whose Y, U and V planes follow each other without gaps. For I420, width
/// and height are even.
std::size_t i420_size(std::uint32_t width, std::uint32_t height);
std::size_t i444_size(std::uint32_t width, std::uint32_t height);

/// Convert only `part` of the frame. For I420, its position and size are even, and each colour sample is the
/// mean of four pixels.
void bgra_to_i420(const std::uint8_t* bgra, std::uint32_t width, std::uint32_t height,
                  const platform::DirtyRect& part, std::uint8_t* i420);
void bgra_to_i444(const std::uint8_t* bgra, std::uint32_t width, std::uint32_t height,
                  const platform::DirtyRect& part, std::uint8_t* i444);

void nv12_to_i420(const std::uint8_t* nv12, std::uint32_t width, std::uint32_t height, std::uint8_t* i420);
void i420_to_i444(const std::uint8_t* i420, std::uint32_t width, std::uint32_t height, std::uint8_t* i444);

/// A decoder's output. With `full_chroma`, the U and V planes are as large as the Y plane. Otherwise they
/// have half its width and height, rounded up.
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
/// Uses several threads for large frames.
void planes_to_bgra(const DecodedPlanes& planes, std::uint8_t* bgra);

}  // namespace quillomar::codec
