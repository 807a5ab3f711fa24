#include "codec/encoder_picture.h"

#include <algorithm>
#include <utility>

#include "base/parallel_for.h"
#include "base/vectorized.h"
#include "codec/colour.h"

namespace quillomar::codec {

using platform::DirtyRect;
using platform::PixelFormat;

namespace {

constexpr std::uint32_t kSide = UnfinishedBlocks::kSide;

/// Copies a line of samples. Sets `differences` where the previous samples were different.
VECTORIZED void copy_line(const std::uint8_t* __restrict from, std::size_t width, std::uint8_t* __restrict to,
                          std::uint8_t* __restrict differences) {
    for (std::size_t x = 0; x < width; ++x) {
        differences[x] |= from[x] ^ to[x];
        to[x] = from[x];
    }
}

}  // namespace

EncoderPicture::EncoderPicture(std::uint32_t width, std::uint32_t height, bool full_chroma)
    : width_(width),
      height_(height),
      full_chroma_(full_chroma),
      planes_(size(height)),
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
    if (before == pixels_) return {};
    if (frame.format == PixelFormat::Bgra8) {
        const auto* changes = frame.changes_since(before.get());
        update(changes ? *changes : std::vector{DirtyRect{0, 0, width_, height_}});
    } else {
        unfinished_.open_all();
        take_planar(frame.format);
    }
    return {};
}

/// Updates the planes from the captured frame. Only looks at `changes`, since the rest is the same as in the
/// previous frame.
void EncoderPicture::update(const std::vector<DirtyRect>& changes) {
    const DirtyRect all = bounding_rect(changes);
    const std::uint32_t first_row = all.y / kSide;
    const std::uint32_t rows = (all.y + all.height + kSide - 1) / kSide - first_row;
    std::ranges::fill(changed_, 0);
    base::parallel_for(rows, base::min_rows_per_thread(all.width) / kSide + 1,
                       [&](std::size_t first, std::size_t last) {
                           Bytes converted(size(kSide));
                           for (std::size_t row = first_row + first; row < first_row + last; ++row) {
                               update_row(static_cast<std::uint32_t>(row), changes, converted.data());
                           }
                       });
    for (std::size_t block = 0; block < changed_.size(); ++block) {
        if (changed_[block] != 0) unfinished_.open(block);
    }
}

/// Converts the part of a row of blocks that `changes` touch, and marks the blocks that really differ.
void EncoderPicture::update_row(std::uint32_t row, const std::vector<DirtyRect>& changes,
                                std::uint8_t* converted) {
    const std::uint32_t top = row * kSide;
    const std::uint32_t height = std::min(kSide, height_ - top);
    std::uint32_t left = width_, right = 0;
    for (const DirtyRect& change : changes) {
        if (change.y >= top + height || change.y + change.height <= top) continue;
        left = std::min(left, change.x / kSide * kSide);
        right = std::max(right, std::min((change.x + change.width + kSide - 1) / kSide * kSide, width_));
    }
    if (left >= right) return;
    const std::uint8_t* bgra = pixels_->data() + std::size_t{4} * top * width_;
    const DirtyRect part{.x = left, .y = 0, .width = right - left, .height = height};
    (full_chroma_ ? bgra_to_i444 : bgra_to_i420)(bgra, width_, height, part, converted);

    std::uint8_t* plane = planes_.data();
    for (const std::uint32_t scale : {1U, full_chroma_ ? 1U : 2U, full_chroma_ ? 1U : 2U}) {
        const std::size_t stride = width_ / scale;
        Bytes differences(part.width / scale);
        for (std::size_t line = 0; line < height / scale; ++line) {
            const std::size_t at = stride * line + left / scale;
            copy_line(converted + at, differences.size(), plane + stride * (top / scale) + at,
                      differences.data());
        }
        std::uint8_t* changed = &changed_[std::size_t{row} * unfinished_.columns() + left / kSide];
        for (std::size_t x = 0; x < differences.size(); x += kSide / scale, ++changed) {
            const std::size_t end = std::min<std::size_t>(x + kSide / scale, differences.size());
            for (std::size_t i = x; i < end; ++i) *changed |= differences[i];
        }
        converted += stride * (height / scale);
        plane += stride * (height_ / scale);
    }
}

void EncoderPicture::take_planar(PixelFormat format) {
    const std::uint8_t* i420 = pixels_->data();
    Bytes rearranged;
    if (format == PixelFormat::Nv12) {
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
