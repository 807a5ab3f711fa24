#pragma once

#include "base/buffer_pool.h"
#include "codec/colour.h"
#include "codec/video_decoder.h"

namespace quillomar::codec {

/// Whether a picture of this size may be decoded: no side above 16384, no more pixels than 7680 x 7680.
bool may_decode(std::uint32_t width, std::uint32_t height);

/// Turns what a decoder gives into pictures for the screen.
class DecodedPictures {
 public:
    /// Refuses a picture without pixels, or with a side that is too long.
    std::expected<DecodedFrame, CodecError> take(const DecodedPlanes& planes);

 private:
    base::BufferPool buffers_;
};

}  // namespace quillomar::codec
