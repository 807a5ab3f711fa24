#pragma once

#include <functional>

#include "platform/pixel_buffer.h"
#include "platform/video_texture.h"

/// Stores the latest video frame of each remote session, by the id of its texture. The client library adds
/// frames on its own thread with zq_vtex_present(), and the session's view takes them. Thread-safe.
namespace quillomar::shell {

/// Creates a texture and returns its id. Calls `notify` on any thread when the first new frame has arrived
/// after each take_newest(). `notify` must not block, and must not call any of these functions.
std::int64_t create_texture(std::function<void()> notify);
/// `notify` isn't called after this function has returned.
void dispose_texture(std::int64_t id);

/// Returns the latest frame. It has no pixels if none has arrived yet.
platform::PixelBuffer take_newest(std::int64_t id);

}  // namespace quillomar::shell
