#include "codec/decoded_pictures.h"

#include <algorithm>

namespace quillomar::codec {

std::expected<DecodedFrame, CodecError> DecodedPictures::take(const DecodedPlanes& planes) {
    const auto [width, height] = std::pair(planes.width, planes.height);
    if (width == 0 || height == 0 || std::max(width, height) > kLargestDecodedSide) {
        return fail(codec_error::DecodedDimensionsInvalid{width, height});
    }
    auto bgra = buffers_.take(std::size_t{4} * width * height);
    planes_to_bgra(planes, bgra->data());
    return DecodedFrame{.bgra = std::move(bgra), .width = width, .height = height};
}

}  // namespace quillomar::codec
