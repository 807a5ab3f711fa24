#pragma once

#include <cstdint>
#include <string>

#include "base/debug_form.h"

namespace quillomar::platform {

/// The permissions that are needed to capture or control the desktop.
enum class CaptureResource : std::uint8_t { Screen = 0, Audio = 1, InputInject = 2 };
DEBUG_ENUM(CaptureResource, Screen, Audio, InputInject)

enum class PixelFormat : std::uint8_t { Bgra8 = 0, Nv12 = 1, Yuv420p = 2 };
DEBUG_ENUM(PixelFormat, Bgra8, Nv12, Yuv420p)

enum class AudioSampleFormat : std::uint8_t { F32 = 0, I16 = 1 };
DEBUG_ENUM(AudioSampleFormat, F32, I16)

/// The platform's identifier of a display.
struct DisplayId {
    std::string text;
    DEBUG_PAYLOAD(DisplayId, text)
};

}  // namespace quillomar::platform
