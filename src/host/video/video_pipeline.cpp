#include "host/video/video_pipeline.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/environment.h"
#include "base/heap.h"
#include "base/thread.h"
#include "host/video/display_size.h"

namespace quillomar::host {
namespace {

using platform::capture_error::DeviceUnavailable;
using platform::capture_error::PermissionDenied;
using protocol::CaptureUnavailableKind;

constexpr std::uint32_t kCaptureFps = 60;

std::expected<DisplayId, CaptureError> choose_display(const CaptureSource& source) {
    TRY(const std::vector<DisplayInfo> displays, source.backend->list_displays());
    if (source.preferred_display) {
        const std::string& wanted = source.preferred_display->text;
        if (std::ranges::any_of(displays, [&](const auto& display) { return display.id.text == wanted; })) {
            return *source.preferred_display;
        }
        fmt::print(stderr, "[capture] preferred display {} is gone — falling back to primary\n", wanted);
    }
    const DisplayInfo* primary = primary_display(displays);
    if (!primary) {
        return fail(
            DeviceUnavailable{"capture display selection: capture list_displays returned no displays"});
    }
    return primary->id;
}

std::expected<CaptureSession, CaptureError> try_capture(const CaptureSource& source, codec::Size size) {
    TRY(DisplayId display, choose_display(source));
    const std::string policy =
        source.preferred_display ? "prefer " + source.preferred_display->text : "primary-or-first";
    const auto start = [&] {
        fmt::print("[capture] filming display {} ({}x{}, policy {})\n", display.text, size.width, size.height,
                   policy);
        return source.backend->start_video(
            display, {.width = size.width, .height = size.height, .frame_rate = kCaptureFps});
    };
    auto stream = start();
    if (!stream) {
        // The display may have been turned off in the meantime.
        TRY(const DisplayId next, choose_display(source));
        if (next != display) {
            display = next;
            stream = start();
        }
    }
    if (!stream) return fail(std::move(stream).error());
    TRY(auto frames, FrameBroadcast::start(*std::move(stream)));
    return CaptureSession{std::move(display), size, std::move(frames)};
}

}  // namespace

std::expected<CaptureSession, CaptureFailure> start_capture(const CaptureSource& source, codec::Size size) {
    auto capture = try_capture(source, size);
    if (capture) return *std::move(capture);
    const CaptureUnavailableKind kind = capture_unavailable_kind(capture.error());
    return fail(
        CaptureFailure{fmt::format("capture start_capture: {} (after 1 attempt(s); controller told {})",
                                   base::debug(capture.error()), protocol::capture_unavailable_name(kind)),
                       kind});
}

CaptureUnavailableKind capture_unavailable_kind(const CaptureError& error) {
    const auto* denied = std::get_if<PermissionDenied>(&error);
    return denied && denied->resource == CaptureResource::Screen ? CaptureUnavailableKind::PermissionDenied
                                                                 : CaptureUnavailableKind::Unspecified;
}

std::expected<std::unique_ptr<codec::VideoEncoder>, std::string> build_video_encoder(
    const RebuildTarget& target) {
    std::string_view name;
    switch (target.codec) {
        case VideoCodec::Vp9: name = "libvpx VP9"; break;
        case VideoCodec::Vp8: name = "libvpx VP8"; break;
        case VideoCodec::H264: name = "hardware H.264"; break;
        case VideoCodec::H265: name = "hardware H.265"; break;
        case VideoCodec::Av1:
            return fail(
                fmt::format("codec {} not supported for encode on this host", base::debug(target.codec)));
    }
    const auto [width, height] = target.size;
    auto encoder = codec::create_encoder(
        {.width = width,
         .height = height,
         .settings = codec::encoder_settings_for(width, height, codec::kInitialQualityRatio),
         .codec = target.codec,
         .full_chroma = target.full_chroma && target.codec == VideoCodec::Vp9});
    if (encoder) return *std::move(encoder);
    return fail(fmt::format("{} encoder init: {}", name, base::debug(encoder.error())));
}

std::optional<CaptureSession> commit_prepared_pipeline(VideoPipeline& live, QosController& qos,
                                                       PreparedPipeline prepared) {
    const RebuildTarget& target = prepared.target;
    live.packer = protocol::Packer(target.codec, live.packer.next_frame_id());
    live.codec = target.codec;
    live.full_chroma = target.full_chroma;
    live.size = target.size;
    live.encoder = std::move(prepared.encoder);
    live.encoder->request_keyframe();
    live.ahead.reset();
    qos.restart_from(target.quality_ratio, prepared.settings);
    if (!prepared.capture) return std::nullopt;
    live.frame = std::move(prepared.first_frame);
    return std::exchange(live.capture, *std::move(prepared.capture));
}

void release_in_background(const CaptureSource& source, std::optional<CaptureSession> capture,
                           std::unique_ptr<codec::VideoEncoder> encoder) {
    auto end = [backend = source.backend, capture = std::move(capture),
                encoder = std::move(encoder)]() mutable {
        capture.reset();  // must end before its backend is released
        encoder.reset();
        base::trim_heap();
    };
    if (auto thread = base::Thread::start("capture-end", std::move(end))) thread->detach();
}

}  // namespace quillomar::host
