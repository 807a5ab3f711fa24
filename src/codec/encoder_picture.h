#pragma once

#include "base/result.h"
#include "codec/codec_error.h"
#include "codec/unfinished_blocks.h"
#include "platform/captured_frame.h"

namespace quillomar::codec {

/// The picture that an encoder reads, in planes, kept up to date with the captured frames. Only what differs
/// from the frame before is converted.
class EncoderPicture {
 public:
    EncoderPicture(std::uint32_t width, std::uint32_t height, bool full_chroma);

    /// Refuses a frame of another size, or whose bytes don't fit its format.
    Outcome<CodecError> take(const platform::CapturedFrame& frame);

    std::uint8_t* planes() { return planes_.data(); }
    UnfinishedBlocks& unfinished() { return unfinished_; }

 private:
    Outcome<CodecError> check(const platform::CapturedFrame& frame) const;
    void convert_rows(std::uint32_t first, std::uint32_t last);
    void convert_planar();

    const std::uint32_t width_;
    const std::uint32_t height_;
    const bool full_chroma_;
    Bytes planes_;
    UnfinishedBlocks unfinished_;
    std::shared_ptr<const Bytes> pixels_;  ///< of the last frame
    platform::PixelFormat format_ = platform::PixelFormat::Bgra8;
};

}  // namespace quillomar::codec
