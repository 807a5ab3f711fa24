#pragma once

#include <cstdint>
#include <string_view>

#include "base/debug_form.h"

namespace quillomar {

/// The video codecs with their numbers in the protocol. AV1 is neither encoded nor decoded.
enum class VideoCodec : std::uint8_t { Vp9 = 1, Vp8 = 2, Av1 = 3, H264 = 4, H265 = 5 };

/// Returns the name for users, such as "H.264".
constexpr std::string_view codec_name(VideoCodec codec) {
    switch (codec) {
        case VideoCodec::Vp9: return "VP9";
        case VideoCodec::Vp8: return "VP8";
        case VideoCodec::Av1: return "AV1";
        case VideoCodec::H264: return "H.264";
        case VideoCodec::H265: return "H.265";
    }
    return "";
}

}  // namespace quillomar
