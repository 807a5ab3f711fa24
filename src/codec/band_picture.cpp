#include "codec/band_picture.h"

#include <algorithm>

#include "codec/colour.h"

namespace quillomar::codec {

constexpr std::uint32_t kSide = UnfinishedBlocks::kSide;

std::uint8_t* BandPicture::draw(const H26xPicture& picture, const ShownPicture& shown) {
    planes_.assign(picture.planes, picture.planes + i420_size(width_, height_));
    const auto top = static_cast<std::uint32_t>(picture.plan.band.top * height_);
    const auto bottom = static_cast<std::uint32_t>(picture.plan.band.bottom * height_);
    const std::uint8_t* changed = picture.changed.map();
    for (std::uint32_t y = 0; y < height_; y += kSide) {
        // Blocks that extend beyond the frame are always sharpened: the libraries pad them with pixels that
        // differ from those in the decoder, which would change the colours of the whole block with each
        // frame.
        const bool sharpened = (y + kSide > top && y < bottom) || y + kSide > height_;
        for (std::uint32_t x = 0; x < width_; x += kSide) {
            if (*changed++ == 0 && !sharpened && x + kSide <= width_) copy_block(shown, x, y);
        }
    }
    return planes_.data();
}

void BandPicture::copy_block(const ShownPicture& shown, std::uint32_t x, std::uint32_t y) {
    std::uint8_t* to = planes_.data();
    for (std::uint32_t row = y; row < y + kSide; ++row) {
        std::copy_n(shown.planes[0] + shown.strides[0] * row + x, kSide, to + std::size_t{width_} * row + x);
    }
    to += std::size_t{width_} * height_;
    for (const int plane : {1, 2}) {
        for (std::uint32_t row = y / 2; row < (y + kSide) / 2; ++row) {
            const std::uint8_t* from =
                shown.planes[plane] + shown.strides[plane] * row + x / 2 * shown.colour_step;
            for (std::uint32_t i = 0; i < kSide / 2; ++i)
                to[std::size_t{width_} / 2 * row + x / 2 + i] = from[i * shown.colour_step];
        }
        to += std::size_t{width_} * height_ / 4;
    }
}

}  // namespace quillomar::codec
