#pragma once

#include "app/core/common/library.h"
#include "platform/pixel_buffer.h"

namespace quillomar::app {

/// Copies the latest video frame of a session, which the client library lends only briefly. Used if the
/// library can't fill the texture on its own. The result has no pixels if there is no frame.
platform::PixelBuffer copy_lent_frame(const FrameLending& lending, std::int64_t session);

}  // namespace quillomar::app
