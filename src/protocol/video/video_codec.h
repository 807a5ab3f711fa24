#pragma once

#include <cstdint>

#include "base/debug_form.h"

namespace quillomar::protocol {

/// The video codecs, by their number on the wire.
enum class VideoCodec : std::uint8_t { Vp9 = 1, Vp8 = 2, Av1 = 3, H264 = 4, H265 = 5 };
DEBUG_ENUM(VideoCodec, Vp9, Vp8, Av1, H264, H265)

}  // namespace quillomar::protocol
