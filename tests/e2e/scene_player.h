#pragma once

#include <optional>

#include "base/clock.h"
#include "codec/testing/desktop_scene.h"
#include "codec/video_decoder.h"

namespace quillomar::e2e {

/// Plays a scene on the whole screen of DISPLAY until the process is ended. Whenever something changes, the
/// new picture also shows the time of the change.
[[noreturn]] void play_scene(std::uint32_t width, std::uint32_t height, testing::Activity activity,
                             std::uint32_t frames_per_second);

/// The time in a picture that was played; nothing when it shows none.
std::optional<Instant> time_shown_in(const codec::DecodedFrame& picture);

/// How far the text in the window where the scenes change is from black on white: 0 when it is perfectly
/// sharp, some 100 for nothing but grey.
double blur_of_text(const codec::DecodedFrame& picture);

}  // namespace quillomar::e2e
