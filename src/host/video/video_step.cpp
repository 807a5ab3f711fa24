#include "host/video/video_step.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "host/link/control_messages.h"

namespace quillomar::host {
namespace {

constexpr Duration kIdle = 1s;
constexpr Duration kTooSmallLimit = 3s;
constexpr std::size_t kStaticFrameBytes = 512;  // a frame up to this size changes almost nothing
/// Frames can be sent this much earlier than the frame rate permits, because no display changes at exactly
/// regular intervals. Otherwise a slightly early frame would have to wait, and would delay all later ones.
constexpr Duration kIntervalTolerance = 3500us;
/// A picture is sharpened when it hasn't changed for this long. While it is changing, sharpening would only
/// delay the next frame.
constexpr Duration kSharpeningDelay = 50ms;
/// On a slow network, a still picture is sharpened in small steps at this interval.
constexpr Duration kMaxSharpeningInterval = 60ms;
/// Controllers assume that the connection is lost if they receive no video for a few seconds.
constexpr Duration kMaxSilence = 500ms;

Duration frame_interval(std::uint32_t fps) { return fps < 2 ? Duration(1s) : Duration(1s) / fps; }

bool fits(const CapturedFrame& frame, codec::Size size) {
    return frame.width == size.width && frame.height == size.height;
}

}  // namespace

void VideoStep::restart(Instant now) {
    video_.qos.reset_path(now, link_.listener.sent_bytes());
    video_.pipeline.encoder->request_keyframe();
    cursor_ = {};
}

StreamStep VideoStep::housekeeping(Instant now) {
    TRY_DO(receive_frames(now));
    if (statistics_.report_due(now)) {
        statistics_.report(sender_.pacer().take_totals(), video_.qos, dynamic_, now);
    }
    due_ = now + kIdle;
    if (auto ahead = std::exchange(video_.pipeline.ahead, std::nullopt)) {
        return send(*ahead->frame, std::move(ahead->encoded), now);
    }
    const SharedFrame& frame = video_.pipeline.frame;
    if (!frame || !may_encode(*frame, now)) return {};
    statistics_.stages.enter(LoopStage::PreEncode, now);
    TRY_DO(update_quality(now));
    TRY_DO(check_capture_size(*frame, now));
    if (too_small_for_) return {};
    return encode_and_send(*frame, now);
}

/// Takes the newest captured frame. Also sends changes of the pointer, which don't have to wait for the next
/// video frame.
StreamStep VideoStep::receive_frames(Instant now) {
    VideoPipeline& pipeline = video_.pipeline;
    const SharedFrame before = pipeline.frame;
    while (SharedFrame frame = pipeline.capture.frames->try_recv()) {
        ++statistics_.fps.received;
        if (pipeline.frame && pipeline.frame->pixels != encoded_pixels_) {
            ++statistics_.fps.paced_out;
            auto newer = std::make_shared<CapturedFrame>(*frame);
            newer->merge_skipped_changes(*pipeline.frame);
            frame = std::move(newer);
        }
        pipeline.frame = std::move(frame);
        restarts_.frame_taken(now);
    }
    if (pipeline.frame != before) {
        if (now - sent_at_ >= kMaxSilence) cursor_.repeat_position();
        TRY(const bool changed,
            cursor_.update(link_, *video_.source.backend, *pipeline.frame, pipeline.size));
        pointer_changed_ |= changed;
    }
    cursor_.repeat_shape(link_, now);
    if (!pipeline.capture.frames->ended()) return {};
    return restart_capture();
}

StreamStep VideoStep::restart_capture() {
    const auto failure = video_.pipeline.capture.frames->failure();
    std::string error =
        failure ? "capture driver stopped: " + base::debug(*failure) : "capture driver stopped unexpectedly";
    auto give_up = [&](protocol::CaptureUnavailableKind kind) {
        send_capture_unavailable(link_, kind);
        return fail(SessionEnd(std::move(error)));
    };
    if (failure && std::holds_alternative<platform::capture_error::StoppedByUser>(*failure)) {
        return fail(SessionEnd::by_local_user("the user of this computer has ended the session"));
    }
    const auto kind =
        failure ? capture_unavailable_kind(*failure) : protocol::CaptureUnavailableKind::Unspecified;
    if (!is_desktop_loss(failure)) return give_up(kind);
    // Without a desktop, for example after a logout, the controller must reconnect. It doesn't if it is
    // notified that the display can't be captured.
    if (!video_.source.backend->list_displays()) return fail(SessionEnd::because(std::move(error)));
    if (restarts_.exhausted()) {
        error += fmt::format("; {} consecutive capture restarts did not hold", CaptureRestarts::kMax);
        return give_up(kind);
    }
    restarts_.restarted();
    fmt::print(stderr, "    [capture] {}; restarting capture\n", error);
    if (auto restarted = video_.restart_capture(); !restarted) {
        error += "; restart: " + restarted.error().text;
        return give_up(restarted.error().kind);
    }
    fmt::print(stderr, "    [capture] capture restarted after desktop loss\n");
    return {};
}

/// Returns true if the frame rate and the network permit a new frame. Sharpening the picture doesn't delay a
/// later change, a moving pointer, or a keyframe that the controller has requested.
bool VideoStep::may_encode(const CapturedFrame& frame, Instant now) {
    const Duration interval = frame_interval(video_.qos.fps());
    if (const Duration wait = sender_.time_until_next_frame(video_.qos.bandwidth(), now);
        wait > Duration::zero()) {
        due_ = now + wait;
        return false;
    }
    if (frame.pixels == encoded_pixels_ && !pointer_changed_ &&
        !video_.pipeline.encoder->keyframe_requested()) {
        // The frame rate is lower while the network has a queue. Once the queue is empty, the bandwidth must
        // be used again.
        const Duration min_interval = frame_interval(video_.qos.client_fps_cap().value_or(FrameRate::kMax));
        const Duration next = std::max(std::min(interval, kMaxSharpeningInterval), min_interval);
        due_ = std::max(encoded_at_ + next, changed_at_ + kSharpeningDelay);
        return now >= due_;
    }
    if (pacing_.take(now, interval - kIntervalTolerance)) return true;
    due_ = pacing_.ready_at(interval - kIntervalTolerance);
    return false;
}

StreamStep VideoStep::update_quality(Instant now) {
    const codec::Size size = video_.pipeline.size;
    const auto settings = video_.qos.tick(now, size, dynamic_);
    const bool still = video_.pipeline.frame->pixels == encoded_pixels_;
    if (auto outcome = video_.apply(video_.qos.encoder_settings(still, video_.scaled)); !outcome) {
        return fail("encoder qos quality: " + outcome.error());
    }
    if (!settings) return {};
    const codec::EncoderSettings& applied = *video_.applied;
    fmt::print(stderr, "    [qos] apply ratio={:.2f} bitrate={}kbps q={}..{} fps={}\n", video_.qos.ratio(),
               applied.target_bitrate_kbps, applied.min_quantizer, applied.max_quantizer, video_.qos.fps());
    return {};
}

/// Frames can be smaller than the video until a change of the display mode is noticed, and a new pipeline is
/// ready. Returns an error if this doesn't end.
StreamStep VideoStep::check_capture_size(const CapturedFrame& frame, Instant now) {
    const codec::Size size = video_.pipeline.size;
    const Instant last_check = std::exchange(size_checked_at_, now);
    if (frame.width >= size.width && frame.height >= size.height) {
        too_small_for_.reset();
        return {};
    }
    const bool counts = too_small_for_ && !video_.rebuild.preparing();
    too_small_for_ =
        too_small_for_.value_or(Duration::zero()) + (counts ? now - last_check : Duration::zero());
    if (*too_small_for_ < kTooSmallLimit) return {};
    return fail(fmt::format("capture frames {}x{} stayed smaller than the encode size {}x{} for {}ms",
                            frame.width, frame.height, size.width, size.height, kTooSmallLimit / 1ms));
}

StreamStep VideoStep::encode_and_send(const CapturedFrame& frame, Instant now) {
    if (pointer_changed_ || now - sent_at_ >= kMaxSilence) video_.pipeline.encoder->request_frame();
    TRY(const std::optional<codec::EncodedFrame> encoded, encode(frame, now));
    return send(frame, encoded, now);
}

/// Sends an encoded frame, unless the encoder has skipped it.
StreamStep VideoStep::send(const CapturedFrame& frame, const std::optional<codec::EncodedFrame>& encoded,
                           Instant now) {
    if (encoded_pixels_ != frame.pixels) changed_at_ = now;
    encoded_pixels_ = frame.pixels;
    encoded_at_ = now;
    if (!encoded) return {};
    dynamic_ = encoded->keyframe || encoded->data.size() > kStaticFrameBytes;

    TRY(const std::size_t wire_bytes, sender_.send(video_, *encoded, statistics_.stages, now));
    if (wire_bytes == 0) {
        statistics_.dropped();
        return {};
    }
    sent_at_ = now;
    pointer_changed_ = false;
    ++statistics_.fps.queued;
    statistics_.queued(frame, video_.pipeline, wire_bytes, video_.qos.fps(), now);
    if (encoded->keyframe) video_.release_previous();
    return {};
}

/// Returns std::nullopt if the encoder has skipped the frame.
std::expected<std::optional<codec::EncodedFrame>, SessionEnd> VideoStep::encode(const CapturedFrame& frame,
                                                                                Instant now) {
    VideoPipeline& pipeline = video_.pipeline;
    auto failure = [&](std::string_view step, const codec::CodecError& error) {
        return fail(fmt::format("{} {}: {}", step, base::debug(pipeline.codec), base::debug(error)));
    };
    Instant start = base::monotonic_now();
    statistics_.stages.enter(LoopStage::Submit, start);
    CapturedFrame picture = frame;
    // The encoder derives its bit budget from the capture times, so they must advance even if the picture
    // stays the same.
    if (frame.pixels == encoded_pixels_) picture.captured_at_us += base::microseconds(now - changed_at_);
    if (!fits(frame, pipeline.size)) {
        TRY(picture, scaler_.downsample_bgra(picture, pipeline.size));
        const Instant end = base::monotonic_now();
        statistics_.downsampled(end - start);
        start = end;
    }
    ++statistics_.fps.submitted;
    if (auto submitted = pipeline.encoder->encode(picture); !submitted) {
        return failure("submit", submitted.error());
    }
    const Instant submitted_at = base::monotonic_now();
    statistics_.stages.enter(LoopStage::Collect, submitted_at);
    auto encoded = pipeline.encoder->collect();
    if (!encoded) return failure("collect", encoded.error());
    const Duration collect_time = base::monotonic_now() - submitted_at;
    statistics_.stages.enter(LoopStage::PostEncode, base::monotonic_now());
    if (!*encoded || (*encoded)->data.empty()) {
        ++statistics_.fps.collect_none;
        statistics_.fps.collect_none_us += base::microseconds(collect_time);
        return std::nullopt;
    }
    (*encoded)->captured_at_us = frame.captured_at_us;
    ++statistics_.fps.encoded;
    statistics_.encoded(submitted_at - start, collect_time);
    return std::move(*encoded);
}

}  // namespace quillomar::host
