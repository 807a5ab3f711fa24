#pragma once

#include <vector>

#include "base/result.h"
#include "codec/codec_error.h"
#include "codec/colour.h"
#include "codec/unfinished_blocks.h"
#include "platform/captured_frame.h"

namespace quillomar::codec {

/// The input of an encoder: the captured frame, converted to planes. Only the parts that may have changed are
/// converted, and then compared with the previous frame.
class EncoderPicture {
 public:
    EncoderPicture(std::uint32_t width, std::uint32_t height, bool full_chroma);

    /// Returns an error if the frame has a different size, or if its data doesn't match its format.
    Outcome<CodecError> take(const platform::CapturedFrame& frame);

    std::uint8_t* planes() { return planes_.data(); }
    UnfinishedBlocks& unfinished() { return unfinished_; }

 private:
    Outcome<CodecError> check(const platform::CapturedFrame& frame) const;
    /// Returns the size of the planes for this many rows.
    std::size_t size(std::uint32_t rows) const {
        return full_chroma_ ? i444_size(width_, rows) : i420_size(width_, rows);
    }
    void update(const std::vector<platform::DirtyRect>& changes);
    void update_row(std::uint32_t row, const std::vector<platform::DirtyRect>& changes,
                    std::uint8_t* converted);
    void take_planar(platform::PixelFormat format);

    const std::uint32_t width_;
    const std::uint32_t height_;
    const bool full_chroma_;
    Bytes planes_;
    UnfinishedBlocks unfinished_;
    std::vector<std::uint8_t> changed_;    ///< per block: not 0 if it changed in the last frame
    std::shared_ptr<const Bytes> pixels_;  ///< pixels of the last frame
};

}  // namespace quillomar::codec
