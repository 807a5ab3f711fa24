#pragma once

#include "base/buffer_pool.h"
#include "codec/colour.h"
#include "codec/video_decoder.h"

namespace quillomar::codec {

/// Returns true if a video frame of this size may be decoded: up to 16384 pixels per side, and up to 7680 x
/// 7680 pixels in total.
bool may_decode(std::uint32_t width, std::uint32_t height);

/// Converts the output of a decoder to pixels for the screen.
class DecodedPictures {
 public:
    /// Returns an error if the frame is empty or too large.
    std::expected<DecodedFrame, CodecError> take(const DecodedPlanes& planes);

 private:
    base::BufferPool buffers_;
};

}  // namespace quillomar::codec
