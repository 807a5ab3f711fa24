#include "host/video/video_options.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "host/link/control_messages.h"
#include "host/video/encoder_available.h"

namespace quillomar::host {
namespace {

using codec::Size;
using protocol::AckResult;
using protocol::HintBody;
using protocol::QualityPreset;
using protocol::VideoOptionsBody;

float quality_ratio(const VideoOptionsBody& options) {
    switch (options.preset) {
        case QualityPreset::Best: return 1.5F;
        case QualityPreset::Balanced: return 0.8F;
        case QualityPreset::Low: return 0.35F;
        case QualityPreset::Custom: break;
    }
    return static_cast<float>(options.ratio_milli) / 1000;
}

/// Returns the requested codec, or the current one if this host can't encode with the requested one.
VideoCodec usable_codec(VideoCodec wanted, VideoCodec live) {
    const auto available = check_encoder_available(wanted);
    if (available) return wanted;
    fmt::print(
        stderr,
        "    [video-options] codec {} unavailable on this host ({}); resolved to {} (live {}) and applying "
        "the rest\n",
        base::debug(wanted), available.error(), base::debug(live), base::debug(live));
    return live;
}

RebuildTarget running(const VideoPipeline& pipeline, float ratio) {
    return {pipeline.capture.display, pipeline.size, ratio, pipeline.codec, pipeline.full_chroma};
}

std::string keyframe_text(const SessionVideo& video) {
    const VideoPipeline& pipeline = video.pipeline;
    return fmt::format("codec={} dims={}x{} bitrate={}kbps fps={}", base::debug(pipeline.codec),
                       pipeline.size.width, pipeline.size.height, video.qos.settings().target_bitrate_kbps,
                       video.qos.fps());
}

}  // namespace

void choose_codec(RebuildTarget& target, const VideoOptionsBody& options) {
    target.codec = usable_codec(options.codec, target.codec);
    target.full_chroma =
        (options.flags & VideoOptionsBody::kFullChroma) != 0 && target.codec == VideoCodec::Vp9;
}

VideoOptions::VideoOptions(SessionLink& link, SessionVideo& video)
    : link_(link),
      video_(video),
      target_(running(video.pipeline, video.qos.ratio())),
      applied_ratio_(target_.quality_ratio),
      available_size_(target_.size),
      display_(primary_display_geometry(*video.source.backend)) {}

bool VideoOptions::is_running(const RebuildTarget& target) const {
    return target.same_picture(running(video_.pipeline, 0));
}

std::uint32_t VideoOptions::long_edge() const {
    return max_long_edge_ == 0 ? video_.default_long_edge : max_long_edge_;
}

Size VideoOptions::wanted_size() const {
    const auto display = primary_display_geometry(*video_.source.backend);
    const Size full =
        display ? codec::fit_capture_size(display->encode, available_size_, capture_native_enabled())
                : available_size_;
    return codec::limit_long_edge(full, long_edge()).size;
}

StreamStep VideoOptions::on_video_options(ByteView payload, Instant received_at, Instant now) {
    auto options = VideoOptionsBody::decode(payload);
    if (!options) {
        fmt::print(stderr, "    [video-options] ignoring bad payload: {}\n", base::debug(options.error()));
        return {};
    }
    // Controllers request a keyframe if they receive no video for a while. With a slow encoder, such requests
    // arrive while it is creating the keyframe that answers them.
    if (received_at < video_.keyframe_queued_at)
        options->flags &= static_cast<std::uint8_t>(~VideoOptionsBody::kKeyframe);
    return take(*options, now);
}

StreamStep VideoOptions::take(const VideoOptionsBody& options, Instant now) {
    if (options.max_fps_milli != 0) {
        video_.qos.set_client_fps_cap(std::min((options.max_fps_milli + 999U) / 1000, FrameRate::kMax));
    }
    max_long_edge_ = options.max_long_edge;
    RebuildTarget target{target_.display, wanted_size(), quality_ratio(options), video_.pipeline.codec};
    choose_codec(target, options);
    const std::string picture = fmt::format("target_codec={} target_dims={}x{}", base::debug(target.codec),
                                            target.size.width, target.size.height);
    const std::string limits =
        fmt::format("max_long_edge={} effective_long_edge={}", max_long_edge_, long_edge());

    if (is_running(target)) {
        target_ = target;
        TRY_DO(apply_quality());
        log_applied(options);
    } else if (target.same_picture(target_)) {
        target_.quality_ratio = target.quality_ratio;
        fmt::print(stderr,
                   "    [video-options] rebuild skipped: same target as the rebuild already requested {} {} "
                   "live_dims={}x{}\n",
                   picture, limits, video_.pipeline.size.width, video_.pipeline.size.height);
    } else if (change_picture(target, RebuildReason::VideoOptions, now)) {
        fmt::print(
            stderr,
            "    [video-options] async rebuild requested preset={} ratio_cap={:.2f} {} {} software_cap=off\n",
            base::debug(options.preset), target.quality_ratio, picture, limits);
    } else {
        fmt::print(stderr,
                   "    [video-options] rebuild coalesced during {}ms cooldown {} coalesced_total={}\n",
                   changes_.min_interval() / 1ms, picture, changes_.coalesced());
    }
    if ((options.flags & VideoOptionsBody::kKeyframe) != 0) request_keyframe(now);
    return {};
}

/// Applies the requested quality if it has changed. If controllers repeat their options, for example to
/// request a keyframe, the quality stays as it was adjusted to the network.
StreamStep VideoOptions::apply_quality() {
    if (std::exchange(applied_ratio_, target_.quality_ratio) == target_.quality_ratio) return {};
    const Size size = video_.pipeline.size;
    const auto settings = video_.qos.set_target_ratio(size, target_.quality_ratio);
    if (auto applied = video_.apply(settings); !applied)
        return fail("video-options quality: " + applied.error());
    return {};
}

void VideoOptions::log_applied(const VideoOptionsBody& options) const {
    const VideoPipeline& live = video_.pipeline;
    const codec::EncoderSettings& settings = video_.qos.settings();
    fmt::print(stderr,
               "    [video-options] applied preset={} ratio_cap={:.2f} codec={} max_long_edge={} dims={}x{} "
               "bitrate={}kbps q={}..{} client_fps_cap={}\n",
               base::debug(options.preset), target_.quality_ratio, base::debug(live.codec), max_long_edge_,
               live.size.width, live.size.height, settings.target_bitrate_kbps, settings.min_quantizer,
               settings.max_quantizer, base::debug(video_.qos.client_fps_cap()));
}

/// Requests a new pipeline. If the last change was too recent, delays the request and returns false.
bool VideoOptions::change_picture(const RebuildTarget& target, RebuildReason reason, Instant now) {
    target_ = target;
    const auto due = changes_.request(now, {target, reason});
    if (due) prepare(*due);
    return due.has_value();
}

void VideoOptions::prepare(const Change& change) {
    video_.rebuild.request(change.target, change.reason, video_.pipeline.capture);
}

void VideoOptions::request_keyframe(Instant now) {
    if (video_.request_keyframe(now)) {
        fmt::print(stderr, "    [video-options] keyframe requested; forcing next frame {}\n",
                   keyframe_text(video_));
    } else {
        fmt::print(stderr,
                   "    [video-options] keyframe request coalesced during {}ms cooldown coalesced_total={}\n",
                   video_.keyframe_requests.min_interval() / 1ms, video_.keyframe_requests.coalesced());
    }
}

StreamStep VideoOptions::on_display_hint(ByteView payload, Instant now) {
    const auto hint = HintBody::decode(payload);
    if (!hint) return {};
    const bool first = std::exchange(first_hint_until_, std::nullopt).has_value();
    const bool repeated = std::ranges::equal(last_hint_, payload);  // the answer was lost
    last_hint_.assign(payload.begin(), payload.end());
    const auto room = normalize_display_request({hint->logical_width, hint->logical_height});
    const auto display = primary_display_geometry(*video_.source.backend);
    if (room && !first && !repeated) {
        available_size_ = *room;
        resize(wanted_size(), hint->reason, now);
    }
    const Size size = video_.pipeline.size;
    const AckResult answer = answer_to_hint(*hint, size);
    TRY_DO(send_display_capability_ack(
        link_, *hint, size, answer,
        display ? display->area : protocol::DisplayRect{0, 0, size.width, size.height},
        first ? "replacement display capability" : "mid-stream display capability"));
    if (first) {
        fmt::print(stderr,
                   "[session] replacement display hint acked: request_seq={} result={} applied={}x{}\n",
                   hint->hint_id, base::debug(answer), size.width, size.height);
    }
    return {};
}

void VideoOptions::resize(Size size, protocol::DisplayHintReason reason, Instant now) {
    RebuildTarget target = target_;
    target.size = size;
    if (is_running(target)) target_ = target;
    if (target.same_picture(target_)) return;

    const std::string what = fmt::format("target {}x{} ({})", size.width, size.height, base::debug(reason));
    if (reason == protocol::DisplayHintReason::WindowResize) {
        target_ = target;
        changes_.defer_for_settle(now, {target, RebuildReason::DisplayResize});
        fmt::print(stderr, "    [resize] mid-stream hint settling for {}ms: {}\n", changes_.kSettleTime / 1ms,
                   what);
    } else if (change_picture(target, RebuildReason::DisplayResize, now)) {
        fmt::print(stderr, "    [resize] mid-stream async rebuild requested: {}\n", what);
    } else {
        fmt::print(stderr, "    [resize] mid-stream hint coalesced during {}ms cooldown: {}\n",
                   changes_.min_interval() / 1ms, what);
    }
}

Size VideoOptions::show_whole_display(Instant now) {
    max_long_edge_ = 0;
    video_.default_long_edge = codec::kMaxSide;
    available_size_ = {codec::kMaxSide, codec::kMaxSide};
    display_.reset();
    adapt_to_display(now);
    return target_.size;
}

/// Adapts the video to a changed display mode or another primary display, even if a local user has made the
/// change. Sends the display's area to the controller, which needs it for the pointer.
void VideoOptions::adapt_to_display(Instant now) {
    next_display_check_ = now + kDisplayCheckInterval;
    const auto display = primary_display_geometry(*video_.source.backend);
    if (!display) return;
    if (display != display_) {
        display_ = display;
        areas_to_send_ = kAreaCopies;
        RebuildTarget target = target_;
        target.display = display->id;
        target.size = wanted_size();
        if (!target.same_picture(target_)) change_picture(target, RebuildReason::OsResolutionChange, now);
    }
    if (areas_to_send_ == 0) return;
    --areas_to_send_;
    ++area_reports_;
    const auto sent = send_display_capability_ack(link_, {}, target_.size, AckResult::AcceptedExact,
                                                  display->area, "native-resolution display rect refresh");
    if (sent) return;
    fmt::print(stderr, "    [native-resolution] display rect refresh ack failed: {}\n", sent.error());
}

StreamStep VideoOptions::housekeeping(Instant now) {
    if (first_hint_until_ && now >= *first_hint_until_) {
        first_hint_until_.reset();
        fmt::print(
            stderr,
            "[session] no replacement display hint in window (skipped 0); keeping {}x{} and streaming on\n",
            video_.pipeline.size.width, video_.pipeline.size.height);
    }
    if (now >= next_display_check_) adapt_to_display(now);
    video_.scaled = display_ && display_->encode != video_.pipeline.size;
    if (auto due = changes_.poll(now); due && due->target.same_picture(target_)) {
        if (due->reason == RebuildReason::DisplayResize) due->reason = RebuildReason::CoalescedVideoRebuild;
        prepare(*due);
        fmt::print(stderr, "    [video-rebuild] async coalesced target requested codec={} dims={}x{}\n",
                   base::debug(due->target.codec), due->target.size.width, due->target.size.height);
    }
    if (video_.poll_keyframe_request(now)) {
        fmt::print(stderr, "    [video-options] coalesced keyframe request applied {}\n",
                   keyframe_text(video_));
    }
    auto result = video_.rebuild.poll_ready(video_.pipeline.capture);
    if (!result) return {};
    return on_pipeline_ready(*std::move(result), now);
}

StreamStep VideoOptions::on_pipeline_ready(RebuildResult result, Instant now) {
    if (!result.pipeline) return on_preparation_failed(result);
    PreparedPipeline& prepared = *result.pipeline;
    // The controller has requested something else in the meantime.
    if (!prepared.target.same_picture(target_)) {
        release_in_background(video_.source, std::move(prepared.capture), std::move(prepared.encoder));
        return {};
    }

    TRY_DO(send_display_size_changed(link_, ++size_changes_, prepared.target.size,
                                     display_size_reason(result.reason), prepared.capture.has_value(),
                                     rebuild_reason_text(result.reason)));
    video_.commit(std::move(prepared));
    changes_.applied(now);
    applied_ratio_ = result.target.quality_ratio;
    TRY_DO(apply_quality());

    const VideoPipeline& live = video_.pipeline;
    const codec::EncoderSettings& settings = video_.qos.settings();
    fmt::print(stderr,
               "    [video-rebuild] hot-switch committed reason={} codec={} dims={}x{} bitrate={}kbps "
               "q={}..{} i444={} "
               "(profile={}); keyframe forced; encoder: {}\n",
               rebuild_reason_text(result.reason), base::debug(live.codec), live.size.width, live.size.height,
               settings.target_bitrate_kbps, settings.min_quantizer, settings.max_quantizer, live.full_chroma,
               live.full_chroma ? 1 : 0, live.encoder->describe());
    return {};
}

/// Keeps the current pipeline, but applies the requested quality.
StreamStep VideoOptions::on_preparation_failed(const RebuildResult& failed) {
    fmt::print(stderr, "    [video-rebuild] async prepare failed, keeping current stream alive: {}\n",
               failed.pipeline.error());
    if (!failed.target.same_picture(target_)) return {};
    // Makes the next check try again.
    if (failed.reason == RebuildReason::OsResolutionChange) display_.reset();
    target_ = running(video_.pipeline, target_.quality_ratio);
    return apply_quality();
}

}  // namespace quillomar::host
