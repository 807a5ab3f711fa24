#include "codec/decoded_pictures.h"

#include <algorithm>

#include "codec/size_fitting.h"

namespace quillomar::codec {

bool may_decode(std::uint32_t width, std::uint32_t height) {
    constexpr std::uint64_t kMaxPixels = std::uint64_t{kMaxSide} * kMaxSide;
    return std::max(width, height) <= 16384 && std::uint64_t{width} * height <= kMaxPixels;
}

std::expected<DecodedFrame, CodecError> DecodedPictures::take(const DecodedPlanes& planes) {
    const auto [width, height] = std::pair(planes.width, planes.height);
    if (width == 0 || height == 0 || !may_decode(width, height)) {
        return fail(codec_error::DecodedDimensionsInvalid{width, height});
    }
    auto bgra = buffers_.take(std::size_t{4} * width * height);
    planes_to_bgra(planes, bgra->data());
    return DecodedFrame{.bgra = std::move(bgra), .width = width, .height = height};
}

}  // namespace quillomar::codec
