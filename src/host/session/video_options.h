#pragma once

#include <cstdint>

#include "base/rate_limits.h"
#include "host/session/session_end.h"
#include "host/session/session_link.h"
#include "host/session/session_video.h"
#include "protocol/display_negotiation.h"
#include "protocol/video_options.h"

namespace quillomar::host {

/// Carries out what the controller wants of its picture while the session runs. Quality and frame rate change
/// at once; another codec or size is prepared beside the running video and swapped in.
class VideoOptions {
 public:
    VideoOptions(SessionLink& link, SessionVideo& video);

    // The controller's messages, decrypted.
    StreamStep on_video_options(ByteView payload, Instant now);
    StreamStep on_display_hint(ByteView payload, Instant now);
    void on_set_display_resolution(ByteView payload);

    /// Carries out what had to wait, and swaps in what is ready. Called in each cycle of the stream loop.
    StreamStep housekeeping(Instant now);

    /// The controller has connected anew. The first hint it then gives doesn't change the picture's size.
    void restart(Instant now);
};

}  // namespace quillomar::host
