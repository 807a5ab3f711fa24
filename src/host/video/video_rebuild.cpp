#include "host/video/video_rebuild.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/thread.h"

namespace quillomar::host {
namespace {

constexpr Duration kFirstFrameTimeout = 3s;

}  // namespace

std::string_view rebuild_reason_text(RebuildReason reason) {
    switch (reason) {
        case RebuildReason::DisplayResize: return "display-resize";
        case RebuildReason::VideoOptions: return "video-options";
        case RebuildReason::CoalescedVideoRebuild: return "coalesced-video-rebuild";
        case RebuildReason::OsResolutionChange: return "os-resolution-change";
        case RebuildReason::EncoderFallback: return "encoder-fallback";
    }
    return "";
}

protocol::DisplaySizeReason display_size_reason(RebuildReason reason) {
    using protocol::DisplaySizeReason;
    switch (reason) {
        case RebuildReason::DisplayResize: return DisplaySizeReason::DisplayHint;
        case RebuildReason::VideoOptions: return DisplaySizeReason::VideoOptions;
        case RebuildReason::CoalescedVideoRebuild: return DisplaySizeReason::CoalescedResize;
        case RebuildReason::OsResolutionChange: return DisplaySizeReason::OsResolutionChange;
        case RebuildReason::EncoderFallback: break;
    }
    return DisplaySizeReason::VideoOptions;
}

std::expected<PreparedPipeline, std::string> prepare_pipeline(const RebuildTarget& target,
                                                              RebuildReason reason,
                                                              const CaptureSource& source,
                                                              bool capture_needed) {
    const std::string_view label = rebuild_reason_text(reason);
    const auto [width, height] = target.size;
    PreparedPipeline prepared{.target = target};
    prepared.target.quality_ratio =
        std::clamp(target.quality_ratio, PictureQuality::kMinRatio, PictureQuality::kMaxRatio);
    prepared.settings = codec::encoder_settings_for(width, height, prepared.target.quality_ratio);

    auto encoder = build_video_encoder(target);
    if (!encoder) return fail(fmt::format("{} encoder prepare: {}", label, encoder.error()));
    prepared.encoder = *std::move(encoder);
    if (auto applied = prepared.encoder->set_rate_control(prepared.settings); !applied) {
        return fail(fmt::format("{} quality: {}", label, base::debug(applied.error())));
    }
    if (!capture_needed) return prepared;

    auto capture = start_capture(source, target.size);
    if (!capture) return fail(std::move(capture).error().text);
    SharedFrame frame = capture->frames->recv_until(base::monotonic_now() + kFirstFrameTimeout);
    if (!frame) return fail(fmt::format("{} capture stopped before first frame", label));
    if (frame->width != width || frame->height != height) {
        return fail(fmt::format("{} prepared first frame mismatch: got {}x{}, want {}x{}", label,
                                frame->width, frame->height, width, height));
    }
    prepared.capture = *std::move(capture);
    prepared.first_frame = std::move(frame);
    return prepared;
}

void VideoRebuild::request(const RebuildTarget& target, RebuildReason reason, const CaptureSession& running) {
    if (in_flight_) {
        pending_ = {target, reason};
    } else {
        spawn(target, reason, running);
    }
}

void VideoRebuild::spawn(const RebuildTarget& target, RebuildReason reason, const CaptureSession& running) {
    if (++generation_ == 0) generation_ = 1;
    in_flight_ = true;
    const bool capture_needed = target.size != running.size || target.display != running.display;
    auto job = [=, source = source_, results = results_, generation = generation_] {
        auto pipeline = prepare_pipeline(target, reason, source, capture_needed);
        results->send(Message{generation, {reason, std::move(pipeline), target}});
    };
    auto thread = base::Thread::start("video-rebuild", std::move(job));
    if (thread) return thread->detach();
    std::string error = fmt::format("{} thread: {}", rebuild_reason_text(reason), thread.error().message());
    results_->send(Message{generation_, {reason, fail(std::move(error)), target}});
}

std::optional<RebuildResult> VideoRebuild::poll_ready(const CaptureSession& running) {
    std::optional<RebuildResult> newest;
    while (auto message = results_->try_recv()) {
        auto& [generation, result] = *message;
        if (generation != generation_) continue;
        in_flight_ = false;
        if (!pending_) {
            newest = std::move(result);
            continue;
        }
        const auto [target, reason] = *std::exchange(pending_, std::nullopt);
        spawn(target, reason, running);
        // Drops a pipeline that a newer request has replaced. An error is still returned, so that it gets
        // logged.
        if (result.pipeline) {
            release_in_background(source_, std::move(result.pipeline->capture),
                                  std::move(result.pipeline->encoder));
        } else {
            newest = std::move(result);
        }
    }
    return newest;
}

}  // namespace quillomar::host
