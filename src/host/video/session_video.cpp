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
    retired = Retired{std::move(pipeline.encoder)};
    retired->capture = commit_prepared_pipeline(pipeline, qos, std::move(prepared));
    if (retired->capture) pipeline.capture.frames->wakes(waker);
}

void SessionVideo::end_retired() {
    if (!retired) return;
    if (retired->capture) {
        fmt::print(stderr, "    [video-rebuild] retired old owned capture rig after new keyframe send\n");
    }
    retire(source, std::move(retired->capture), std::move(retired->encoder));
    retired.reset();
}

Outcome<CaptureFailure> SessionVideo::restart_capture() {
    TRY(pipeline.capture, start_capture(source, pipeline.capture.size));
    pipeline.capture.frames->wakes(waker);
    return {};
}

}  // namespace quillomar::host
