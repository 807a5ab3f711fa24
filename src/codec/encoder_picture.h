#pragma once

#include <vector>

#include "base/result.h"
#include "codec/codec_error.h"
#include "codec/unfinished_blocks.h"
#include "platform/captured_frame.h"

namespace quillomar::codec {

/// The picture that an encoder reads, in planes, kept up to date with the captured frames. Only what differs
/// from the frame before is converted, and only what may differ is compared.
class EncoderPicture {
 public:
    EncoderPicture(std::uint32_t width, std::uint32_t height, bool full_chroma);

    /// Refuses a frame of another size, or whose bytes don't fit its format.
    Outcome<CodecError> take(const platform::CapturedFrame& frame);

    std::uint8_t* planes() { return planes_.data(); }
    UnfinishedBlocks& unfinished() { return unfinished_; }

 private:
    Outcome<CodecError> check(const platform::CapturedFrame& frame) const;
    void follow(const Bytes& before, const std::vector<platform::DirtyRect>& changes);
    void compare_row(std::uint32_t row, const Bytes& before, const std::vector<platform::DirtyRect>& changes);
    void convert(const platform::DirtyRect& part);
    void convert_all();
    void convert_planar();

    const std::uint32_t width_;
    const std::uint32_t height_;
    const bool full_chroma_;
    Bytes planes_;
    UnfinishedBlocks unfinished_;
    std::vector<std::uint8_t> changed_;    ///< for each block, in the last frame: not 0 when it has
    std::shared_ptr<const Bytes> pixels_;  ///< of the last frame
    platform::PixelFormat format_ = platform::PixelFormat::Bgra8;
};

}  // namespace quillomar::codec
