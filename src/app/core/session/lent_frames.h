#pragma once

#include "app/core/common/library.h"
#include "platform/pixel_buffer.h"

namespace quillomar::app {

/// A copy of a session's newest picture, which the library lends only for a moment: the way of pictures to a
/// texture that the library can't fill by itself. Without pixels when it lends none.
platform::PixelBuffer copy_lent_frame(const FrameLending& lending, std::int64_t session);

}  // namespace quillomar::app
