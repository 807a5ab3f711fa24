#pragma once

#include <cstddef>
#include <cstdint>

#include "base/debug_form.h"

namespace quillomar::codec {

/// The codecs of video that are written and read here.
enum class Codec : std::uint8_t { Vp9, Vp8, H264, H265 };
DEBUG_ENUM(Codec, Vp9, Vp8, H264, H265)

/// The largest frame that is sent or taken.
inline constexpr std::size_t kMaxCompressedFrame = 8 * 1024 * 1024;

}  // namespace quillomar::codec
