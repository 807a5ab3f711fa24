#pragma once

#include <cstdint>
#include <string>

#include "base/clock.h"
#include "client/video/frame_slots.h"
#include "client/video/texture_sinks.h"

/// Passes decoded video frames to the user interface: to the session's texture, or, if it has none, to the
/// slot from which they can be acquired.
namespace quillomar::client {

struct RouteOutcome {
    std::string diagnostic;  ///< why a texture wasn't updated, or why the frame was rejected
    std::uint64_t stored_sequence = 0;
    Duration route_time{};
    bool presented = false;  ///< shown in a texture
};

RouteOutcome route_frame(std::int64_t session_id, platform::PixelBuffer frame,
                         TextureSinks& sinks = TextureSinks::instance(),
                         FrameSlots& slots = FrameSlots::instance());

void session_opened(std::int64_t session_id);
/// A frame that is still acquired remains valid until it is released.
void session_closed(std::int64_t session_id);

}  // namespace quillomar::client
