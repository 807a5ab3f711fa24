#pragma once

#include <cstdint>
#include <string>

#include "base/debug_form.h"

namespace quillomar::platform {

/// The permissions that are needed to capture or control the desktop.
enum class CaptureResource : std::uint8_t { Screen = 0, Audio = 1, InputInject = 2 };

enum class PixelFormat : std::uint8_t { Bgra8 = 0, Nv12 = 1, Yuv420p = 2 };

enum class AudioSampleFormat : std::uint8_t { F32 = 0, I16 = 1 };

/// The platform's identifier of a display.
struct DisplayId {
    std::string text;
    DEBUG_PAYLOAD(DisplayId, text)
};

}  // namespace quillomar::platform
