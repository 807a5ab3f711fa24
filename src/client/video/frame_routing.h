#pragma once

#include <cstdint>
#include <string>

#include "base/clock.h"
#include "client/video/frame_slots.h"
#include "client/video/texture_sinks.h"

/// Where the frames of a session go once the user interface asks for them: to the texture that shows it, else
/// to its slot, from which they are lent.
namespace quillomar::client {

struct RouteOutcome {
    std::string diagnostic;  ///< why a texture got nothing, or the frame was dropped
    std::uint64_t stored_sequence = 0;
    Duration route_time{};
    bool presented = false;  ///< to a texture
};

RouteOutcome route_frame(std::int64_t session_id, platform::PixelBuffer frame,
                         TextureSinks& sinks = TextureSinks::of_process(),
                         FrameSlots& slots = FrameSlots::of_process());

void session_opened(std::int64_t session_id);
/// A frame on loan stays until it is given back.
void session_closed(std::int64_t session_id);

}  // namespace quillomar::client
