#pragma once

#include "host/video/session_video.h"

namespace quillomar::testing {

/// Returns the video of a session that hasn't sent a frame yet.
inline host::SessionVideo session_video(const host::CaptureSource& source, codec::Size size, Instant now) {
    return {.source = source,
            .pipeline = {.capture = host::start_capture(source, size).value(),
                         .encoder = host::build_video_encoder({.display = {}, .size = size}).value(),
                         .size = size},
            .qos = host::QosController(size, now, 0.15F),
            .waker = std::make_shared<base::Waker>(),
            .default_long_edge = 2560};
}

}  // namespace quillomar::testing
