#pragma once

#include <cstdint>
#include <expected>
#include <memory>

#include "base/bytes.h"
#include "codec/h26x_rate_control.h"
#include "codec/unfinished_blocks.h"
#include "codec/video_encoder.h"

/// The common interface of the libraries that encode H.264 and H.265.
namespace quillomar::codec {

/// A video frame to encode.
struct H26xPicture {
    std::uint8_t* planes;             ///< 4:2:0
    const UnfinishedBlocks& changed;  ///< blocks that changed since the last frame
    H26xRateControl::Plan plan;
    bool keyframe;
    bool thorough;  ///< spend more processor time to save bytes
};

/// Encodes video frames without delay: each input frame immediately results in one output frame.
class H26xLibrary {
 public:
    /// Maximum number of slices per frame. Each slice is encoded by its own thread, independently of the
    /// others.
    static constexpr std::uint32_t kMaxSlices = 4;

    virtual ~H26xLibrary() = default;
    /// Returns true if the library has to start a new stream before it can work as thoroughly as requested.
    virtual bool needs_keyframe(bool thorough) const = 0;
    /// Returns the encoded frame, which remains valid until the next call.
    virtual std::expected<ByteView, CodecError> compress(const H26xPicture& picture) = 0;
};
using OpenedH26xLibrary = std::expected<std::unique_ptr<H26xLibrary>, CodecError>;

}  // namespace quillomar::codec
