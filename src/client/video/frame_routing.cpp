#include "client/video/frame_routing.h"

namespace quillomar::client {

RouteOutcome route_frame(std::int64_t session_id, platform::PixelBuffer frame, TextureSinks& sinks,
                         FrameSlots& slots) {
    const Instant start = base::monotonic_now();
    RouteOutcome outcome;
    const auto presented = sinks.present(session_id, frame);
    if (!presented) outcome.diagnostic = presented.error();
    outcome.presented = presented.value_or(false);
    if (!outcome.presented) {
        const auto stored = slots.store(session_id, std::move(frame));
        outcome.stored_sequence = stored.value_or(0);
        if (!stored) {
            if (!outcome.diagnostic.empty()) outcome.diagnostic += "; ";
            outcome.diagnostic += "frame refused: " + base::debug(stored.error());
        }
    }
    outcome.route_time = base::monotonic_now() - start;
    return outcome;
}

void session_opened(std::int64_t session_id) { FrameSlots::instance().open(session_id); }

void session_closed(std::int64_t session_id) {
    TextureSinks::instance().detach(session_id);
    FrameSlots::instance().close(session_id);
}

}  // namespace quillomar::client
