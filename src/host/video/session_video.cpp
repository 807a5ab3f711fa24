#include "host/video/session_video.h"

#include <fmt/format.h>

#include <utility>

namespace quillomar::host {

bool SessionVideo::request_keyframe(Instant now) {
    if (!keyframe_requests.try_pass(now)) return false;
    pipeline.encoder->request_keyframe();
    return true;
}

bool SessionVideo::poll_keyframe_request(Instant now) {
    if (!keyframe_requests.take_pending(now)) return false;
    pipeline.encoder->request_keyframe();
    return true;
}

Outcome<std::string> SessionVideo::apply(const codec::EncoderSettings& settings) {
    if (applied == settings) return {};
    if (auto outcome = pipeline.encoder->set_rate_control(settings); !outcome) {
        return fail(base::debug(outcome.error()));
    }
    applied = settings;
    return {};
}

void SessionVideo::commit(PreparedPipeline prepared) {
    applied.reset();
    previous = PreviousPipeline{std::move(pipeline.encoder)};
    previous->capture = commit_prepared_pipeline(pipeline, qos, std::move(prepared));
    if (previous->capture) pipeline.capture.frames->set_waker(waker);
}

void SessionVideo::release_previous() {
    if (!previous) return;
    if (previous->capture) {
        fmt::print(stderr, "    [video-rebuild] retired old owned capture rig after new keyframe send\n");
    }
    release_in_background(source, std::move(previous->capture), std::move(previous->encoder));
    previous.reset();
}

Outcome<CaptureFailure> SessionVideo::restart_capture() {
    TRY(pipeline.capture, start_capture(source, pipeline.capture.size));
    pipeline.capture.frames->set_waker(waker);
    return {};
}

}  // namespace quillomar::host
