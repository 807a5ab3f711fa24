#include "client/live/decoded_frame_drain.h"

namespace quillomar::client {

void DecodedFrameDrain::drain_decoded_results(Instant now) {
    while (auto result = results_->try_recv()) {
        if (auto* picture = std::get_if<decode_result::Picture>(&*result)) {
            ++counters_.counts.frames_decoded;
            counters_.decoded.add(1, now);
            state_->newest_frame.set(std::move(picture->frame));
        } else if (auto* needed = std::get_if<decode_result::KeyframeNeeded>(&*result)) {
            requests_.awaiting_keyframe = true;
            (void)requests_.send_keyframe_request(needed->reason, now);
        }
    }
}

}  // namespace quillomar::client
