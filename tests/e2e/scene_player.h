#pragma once

#include <optional>

#include "base/clock.h"
#include "codec/testing/desktop_scene.h"
#include "codec/video_decoder.h"

namespace quillomar::e2e {

/// Plays a scene on the whole screen of DISPLAY until the process is killed. Each change also draws the
/// current time.
[[noreturn]] void play_scene(std::uint32_t width, std::uint32_t height, testing::Activity activity,
                             std::uint32_t frames_per_second);

/// Returns the time in a video frame of such a scene, or std::nullopt if there is none.
std::optional<Instant> time_shown_in(const codec::DecodedFrame& picture);

/// Returns how much the text in the window that changes is blurred: 0 if it is perfectly sharp, and about 100
/// if the window is completely grey.
double blur_of_text(const codec::DecodedFrame& picture);

}  // namespace quillomar::e2e
