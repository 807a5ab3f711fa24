#include "host/video/video_start.h"

#include <utility>

#include "base/end_process.h"

namespace quillomar::host {
namespace {

constexpr Duration kFirstFrameTimeout = 100ms;  // then the session starts without it

/// Returns std::nullopt if that fails. The session's next frame then fails, too, and shows the reason.
std::optional<EncodedAhead> encode_first(VideoPipeline& pipeline, const std::stop_token& stop) {
    SharedFrame frame = pipeline.capture.frames->recv_until(base::monotonic_now() + kFirstFrameTimeout, stop);
    if (!frame || frame->width != pipeline.size.width || frame->height != pipeline.size.height)
        return std::nullopt;
    if (!pipeline.encoder->encode(*frame)) return std::nullopt;
    auto encoded = pipeline.encoder->collect();
    if (!encoded || !*encoded || (*encoded)->data.empty()) return std::nullopt;
    return EncodedAhead{std::move(frame), **std::move(encoded)};
}

}  // namespace

VideoStart::VideoStart(std::shared_ptr<SpareEncoder> encoders, CaptureSource source,
                       const RebuildTarget& target, const codec::EncoderSettings& settings)
    : target_(target) {
    auto body = [this, encoders = std::move(encoders), source = std::move(source),
                 settings](const std::stop_token& stop) { result_ = run(*encoders, source, settings, stop); };
    auto thread = base::Thread::start("video-start", std::move(body));
    if (!thread) base::end_process("failed to spawn thread");
    thread_ = *std::move(thread);
}

std::expected<VideoPipeline, VideoStartFailure> VideoStart::run(SpareEncoder& encoders,
                                                                const CaptureSource& source,
                                                                const codec::EncoderSettings& settings,
                                                                const std::stop_token& stop) const {
    auto capture = start_capture(source, target_.size);
    if (!capture) return fail(VideoStartFailure{std::move(capture.error().text), capture.error().kind});
    auto encoder = encoders.take(target_);
    if (!encoder) return fail(VideoStartFailure{"encoder init: " + encoder.error()});
    if (auto applied = (*encoder)->set_rate_control(settings); !applied) {
        return fail(VideoStartFailure{"encoder initial quality: " + base::debug(applied.error())});
    }
    VideoPipeline pipeline{.capture = *std::move(capture),
                           .encoder = *std::move(encoder),
                           .codec = target_.codec,
                           .full_chroma = target_.full_chroma,
                           .size = target_.size};
    pipeline.ahead = encode_first(pipeline, stop);
    return pipeline;
}

std::expected<VideoPipeline, VideoStartFailure> VideoStart::finish() {
    thread_.join();
    return *std::exchange(result_, std::nullopt);
}

}  // namespace quillomar::host
