#pragma once

#include <cstdint>

#include "base/debug_form.h"

namespace quillomar::codec {

/// The codecs that libvpx writes and reads.
enum class VpxCodec : std::uint8_t { Vp9 = 0, Vp8 = 1 };
DEBUG_ENUM(VpxCodec, Vp9, Vp8)

}  // namespace quillomar::codec
