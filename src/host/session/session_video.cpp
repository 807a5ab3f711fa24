#include "host/session/session_video.h"

namespace quillomar::host {

bool SessionVideo::request_keyframe(Instant now) {
    if (!keyframe_requests.try_pass(now)) return false;
    force_keyframe();
    return true;
}

bool SessionVideo::poll_keyframe_request(Instant now) {
    if (!keyframe_requests.take_pending(now)) return false;
    force_keyframe();
    return true;
}

void SessionVideo::force_keyframe() {
    pipeline.encoder->request_keyframe();
    refresh = true;
}

Outcome<std::string> SessionVideo::apply(const codec::EncoderSettings& settings) {
    if (auto applied = pipeline.encoder->set_rate_control(settings); !applied) {
        return fail(base::debug(applied.error()));
    }
    refresh = true;
    return {};
}

}  // namespace quillomar::host
