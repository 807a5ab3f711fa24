#pragma once

#include <functional>

#include "platform/pixel_buffer.h"
#include "platform/video_texture.h"

/// The newest picture of each remote session, by the id of its texture. The client library puts them in, on a
/// thread of its own, by zq_vtex_present(); who draws a session takes them out.
namespace quillomar::shell {

/// `tell` hears of the first picture after each take_newest(), on any thread. It must neither wait nor come
/// back here.
std::int64_t create_texture(std::function<void()> tell);
/// Once this returns, nobody is told any more.
void dispose_texture(std::int64_t id);

/// Without pixels when there was no picture yet.
platform::PixelBuffer take_newest(std::int64_t id);

}  // namespace quillomar::shell
