#pragma once

#include <cstdint>
#include <expected>
#include <memory>

#include "base/bytes.h"
#include "codec/h26x_rate_control.h"
#include "codec/unfinished_blocks.h"
#include "codec/video_encoder.h"

/// The libraries behind the H.264 and H.265 encoder.
namespace quillomar::codec {

/// A picture that is to be compressed.
struct H26xPicture {
    std::uint8_t* planes;             ///< 4:2:0
    const UnfinishedBlocks& changed;  ///< since the last one
    H26xRateControl::Plan plan;
    bool keyframe;
    bool thorough;  ///< fewer bytes are worth more processor time
};

/// One frame out for each picture in, at once.
class H26xLibrary {
 public:
    /// Each thread gets a slice of the picture, and slices know nothing of each other.
    static constexpr std::uint32_t kMostSlices = 4;

    virtual ~H26xLibrary() = default;
    /// The frame holds until the next call.
    virtual std::expected<ByteView, CodecError> compress(const H26xPicture& picture) = 0;
};
using OpenedH26xLibrary = std::expected<std::unique_ptr<H26xLibrary>, CodecError>;

}  // namespace quillomar::codec
