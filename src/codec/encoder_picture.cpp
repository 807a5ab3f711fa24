#include "codec/encoder_picture.h"

#include <algorithm>
#include <utility>

#include "codec/colour.h"

namespace quillomar::codec {

using platform::PixelFormat;

EncoderPicture::EncoderPicture(std::uint32_t width, std::uint32_t height, bool full_chroma)
    : width_(width),
      height_(height),
      full_chroma_(full_chroma),
      planes_(full_chroma ? i444_size(width, height) : i420_size(width, height)),
      unfinished_(width, height) {}

Outcome<CodecError> EncoderPicture::check(const platform::CapturedFrame& frame) const {
    if (frame.width != width_ || frame.height != height_) {
        return fail(codec_error::DimensionsChanged{width_, height_, frame.width, frame.height});
    }
    const std::size_t expected = frame.format == PixelFormat::Bgra8
                                     ? std::size_t{4} * frame.width * frame.height
                                     : i420_size(frame.width, frame.height);
    const std::size_t actual = frame.pixels->size();
    if (actual != expected) return fail(codec_error::PixelBufferSizeMismatch{expected, actual});
    return {};
}

Outcome<CodecError> EncoderPicture::take(const platform::CapturedFrame& frame) {
    TRY_DO(check(frame));
    const auto before = std::exchange(pixels_, frame.pixels);
    const auto format_before = std::exchange(format_, frame.format);
    if (before == pixels_) return {};

    const bool comparable = before != nullptr && format_ == PixelFormat::Bgra8 && format_before == format_;
    if (comparable) {
        for (std::uint32_t row = 0; row < unfinished_.rows(); ++row) {
            if (!unfinished_.open_changes(row, before->data(), pixels_->data())) continue;
            const std::uint32_t first = row * UnfinishedBlocks::kSide;
            convert_rows(first, std::min(first + UnfinishedBlocks::kSide, height_));
        }
        return {};
    }
    unfinished_.open_all();
    if (format_ == PixelFormat::Bgra8) {
        convert_rows(0, height_);
    } else {
        convert_planar();
    }
    return {};
}

void EncoderPicture::convert_rows(std::uint32_t first, std::uint32_t last) {
    auto* convert = full_chroma_ ? bgra_to_i444 : bgra_to_i420;
    convert(pixels_->data(), width_, height_, first, last, planes_.data());
}

void EncoderPicture::convert_planar() {
    const std::uint8_t* i420 = pixels_->data();
    Bytes rearranged;
    if (format_ == PixelFormat::Nv12) {
        rearranged.resize(pixels_->size());
        nv12_to_i420(i420, width_, height_, rearranged.data());
        i420 = rearranged.data();
    }
    if (full_chroma_) {
        i420_to_i444(i420, width_, height_, planes_.data());
    } else {
        std::copy_n(i420, planes_.size(), planes_.data());
    }
}

}  // namespace quillomar::codec
