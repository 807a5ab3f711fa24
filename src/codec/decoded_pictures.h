#pragma once

#include "base/buffer_pool.h"
#include "codec/colour.h"
#include "codec/video_decoder.h"

namespace quillomar::codec {

inline constexpr std::uint32_t kLargestDecodedSide = 16384;

/// Turns what a decoder gives into pictures for the screen.
class DecodedPictures {
 public:
    /// Refuses a picture without pixels, or with a side that is too long.
    std::expected<DecodedFrame, CodecError> take(const DecodedPlanes& planes);

 private:
    base::BufferPool buffers_;
};

}  // namespace quillomar::codec
