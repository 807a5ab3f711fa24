#include "codec/encoder_picture.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/bands.h"
#include "codec/colour.h"

namespace quillomar::codec {

using platform::DirtyRect;
using platform::PixelFormat;

namespace {

constexpr std::uint32_t kSide = UnfinishedBlocks::kSide;

}  // namespace

EncoderPicture::EncoderPicture(std::uint32_t width, std::uint32_t height, bool full_chroma)
    : width_(width),
      height_(height),
      full_chroma_(full_chroma),
      planes_(full_chroma ? i444_size(width, height) : i420_size(width, height)),
      unfinished_(width, height),
      changed_(unfinished_.count()) {}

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

    if (before != nullptr && format_ == PixelFormat::Bgra8 && format_before == format_) {
        const auto* changes = frame.changes_since(before.get());
        follow(*before, changes ? *changes : std::vector{DirtyRect{0, 0, width_, height_}});
        return {};
    }
    unfinished_.open_all();
    if (format_ == PixelFormat::Bgra8) {
        convert_all();
    } else {
        convert_planar();
    }
    return {};
}

/// Takes over what differs from the frame before, which can only be where it has changed.
void EncoderPicture::follow(const Bytes& before, const std::vector<DirtyRect>& changes) {
    const DirtyRect all = around(changes);
    const std::uint32_t first_row = all.y / kSide;
    const std::uint32_t rows = (all.y + all.height + kSide - 1) / kSide - first_row;
    std::ranges::fill(changed_, 0);
    base::in_bands(rows, base::least_rows(all.width) / kSide + 1, [&](std::size_t first, std::size_t last) {
        for (std::size_t row = first_row + first; row < first_row + last; ++row) {
            compare_row(static_cast<std::uint32_t>(row), before, changes);
        }
    });
    for (std::size_t block = 0; block < changed_.size(); ++block) {
        if (changed_[block] != 0) unfinished_.open(block);
    }
}

/// Finds the changed blocks of one row of blocks, and converts them.
void EncoderPicture::compare_row(std::uint32_t row, const Bytes& before,
                                 const std::vector<DirtyRect>& changes) {
    const std::uint32_t top = row * kSide;
    const std::uint32_t bottom = std::min(top + kSide, height_);
    std::uint32_t left = width_, right = 0;
    for (const DirtyRect& change : changes) {
        if (change.y >= bottom || change.y + change.height <= top) continue;
        left = std::min(left, change.x / kSide * kSide);
        right = std::max(right, std::min(change.x + change.width, width_));
    }
    std::uint8_t* changed = changed_.data() + std::size_t{row} * unfinished_.columns();
    std::uint32_t first = width_, last = 0;
    for (std::uint32_t line = top; line < bottom && left < right; ++line) {
        const std::size_t begin = std::size_t{line} * width_;
        const auto differ = [&](std::uint32_t from, std::uint32_t to) {
            const std::size_t at = 4 * (begin + from);
            return std::memcmp(before.data() + at, pixels_->data() + at, std::size_t{4} * (to - from)) != 0;
        };
        if (!differ(left, right)) continue;
        for (std::uint32_t x = left; x < right; x += kSide) {
            const std::uint32_t end = std::min(x + kSide, right);
            if (changed[x / kSide] != 0 || !differ(x, end)) continue;
            changed[x / kSide] = 1;
            first = std::min(first, x);
            last = std::max(last, std::min(x + kSide, width_));
        }
    }
    if (first < last) convert({.x = first, .y = top, .width = last - first, .height = bottom - top});
}

void EncoderPicture::convert(const DirtyRect& part) {
    (full_chroma_ ? bgra_to_i444 : bgra_to_i420)(pixels_->data(), width_, height_, part, planes_.data());
}

void EncoderPicture::convert_all() {
    // In pairs of rows, which share their colours.
    base::in_bands(height_ / 2, base::least_rows(width_) / 2, [&](std::size_t first, std::size_t last) {
        convert({.x = 0,
                 .y = static_cast<std::uint32_t>(2 * first),
                 .width = width_,
                 .height = static_cast<std::uint32_t>(2 * (last - first))});
    });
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
