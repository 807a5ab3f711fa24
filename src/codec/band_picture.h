#pragma once

#include <cstddef>
#include <cstdint>

#include "base/bytes.h"
#include "codec/h26x_library.h"

namespace quillomar::codec {

/// The decoder's current picture, as the Y, U and V planes.
struct ShownPicture {
    const std::uint8_t* planes[3];
    std::ptrdiff_t strides[3];
    std::size_t colour_step;  ///< 2 if U and V samples alternate in memory, otherwise 1
};

/// Creates the video frames that sharpen only a band of the picture.
class BandPicture {
 public:
    BandPicture(std::uint32_t width, std::uint32_t height) : width_(width), height_(height) {}

    /// Returns the planes of a video frame with the band and everything that has changed. The rest is copied
    /// from the decoder's picture, so that there is nothing to encode. The planes remain valid until the next
    /// call.
    std::uint8_t* draw(const H26xPicture& picture, const ShownPicture& shown);

 private:
    void copy_block(const ShownPicture& shown, std::uint32_t x, std::uint32_t y);

    std::uint32_t width_;
    std::uint32_t height_;
    Bytes planes_;
};

}  // namespace quillomar::codec
