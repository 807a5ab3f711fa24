#pragma once

#include <cstddef>
#include <cstdint>

#include "base/debug_form.h"

namespace quillomar::codec {

/// The codecs of video, by their numbers on the wire. Nothing here writes or reads AV1.
enum class Codec : std::uint8_t { Vp9 = 1, Vp8 = 2, Av1 = 3, H264 = 4, H265 = 5 };
DEBUG_ENUM(Codec, Vp9, Vp8, Av1, H264, H265)

/// The largest frame that is sent or taken.
inline constexpr std::size_t kMaxCompressedFrame = 8 * 1024 * 1024;

}  // namespace quillomar::codec
