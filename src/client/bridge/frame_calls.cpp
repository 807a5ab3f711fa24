#include "client/bridge/frame_calls.h"

#include <fmt/format.h>

#include <algorithm>

#include "client/bridge/call_errors.h"
#include "client/bridge/open_sessions.h"
#include "client/bridge/saturated.h"
#include "client/video/frame_routing.h"

namespace quillomar::client::bridge {
namespace {

// long, because polling causes most of the CPU usage of an idle session
constexpr Duration kFrameWait = 100ms;
/// Limits coordinates and lengths from the host, so that adding two of them doesn't overflow.
constexpr std::uint32_t kMaxSide = 1'000'000'000;

RemoteDisplayRectDto from_core(const protocol::DisplayRect& rect) {
    const auto limited = [](std::uint32_t length) {
        return static_cast<std::int32_t>(std::min(length, kMaxSide));
    };
    return {limited(rect.x), limited(rect.y), limited(rect.width), limited(rect.height)};
}

void copy_cursor(VideoFrame& frame, const FrameContext& context) {
    if (context.cursor_position) {
        frame.cursor_x = context.cursor_position->x;
        frame.cursor_y = context.cursor_position->y;
    }
    if (const auto& shape = context.cursor_shape) {
        // may become negative, but remains unique
        frame.cursor_shape_id = static_cast<std::int64_t>(shape->shape_id);
        frame.cursor_width = shape->width;
        frame.cursor_height = shape->height;
        frame.cursor_hot_x = shape->hotspot_x;
        frame.cursor_hot_y = shape->hotspot_y;
        frame.cursor_image = shape->rgba;
    }
}

VideoFrame show(std::int64_t session_id, client::VideoFrame frame) {
    VideoFrame shown{.width = saturated(frame.picture.width),
                     .height = saturated(frame.picture.height),
                     .captured_us = saturated(frame.captured_us)};
    copy_cursor(shown, frame.context);
    if (frame.context.display) shown.display_rect = from_core(frame.context.display->rect);
    RouteOutcome outcome = route_frame(session_id, std::move(frame.picture));
    shown.slot_frame_id = saturated(outcome.stored_sequence);
    shown.display_path = outcome.presented ? DisplayPathDto::Texture : DisplayPathDto::FrameSlot;
    shown.route_us = saturated(base::microseconds(outcome.route_time));
    shown.route_note = std::move(outcome.diagnostic);
    return shown;
}

DisplaySizeChanged from_core(const protocol::DisplaySizeChangedBody& change) {
    return {.change_seq = saturated(change.change_id),
            .width = saturated(change.width),
            .height = saturated(change.height),
            .detail = change.change_flags,
            .reason = std::string(protocol::display_size_reason_name(change.reason)),
            .tag = change.change_extra,
            .host_time_us = saturated(change.time_us)};
}

SupportedResolutions from_core(const protocol::SupportedResolutionsBody& body) {
    SupportedResolutions resolutions{.display_index = body.display_index,
                                     .original_width = body.original_width,
                                     .original_height = body.original_height,
                                     .current_width = body.current_width,
                                     .current_height = body.current_height};
    for (std::size_t i = 0; i < body.modes.size(); ++i) {
        const auto& mode = body.modes[i];
        const auto pixels =
            body.pixels ? body.pixels->modes[i] : protocol::SupportedResolutionsBody::PixelSize{};
        resolutions.modes.push_back(
            {mode.width, mode.height, mode.refresh_hz, mode.hidpi, pixels.width, pixels.height});
    }
    if (body.pixels) {
        resolutions.current_pixel_width = body.pixels->current.width;
        resolutions.current_pixel_height = body.pixels->current.height;
        resolutions.current_hidpi = body.pixels->current_hidpi;
        resolutions.original_hidpi = body.pixels->original_hidpi;
        resolutions.request_id = body.pixels->display_request_seq;
    }
    return resolutions;
}

/// Code and message of the reason why a session has ended.
using Reason = std::pair<std::string_view, std::string>;
Reason reason_of(const link_loss::DownlinkSilent& loss) {
    return {"downlink_silent", fmt::format("no authenticated downlink for {} ms", loss.silence / 1ms)};
}
Reason reason_of(const link_loss::RemoteClosed& loss) {
    const bool is_off = loss.code == protocol::ControlCloseBody::kRemoteControlOff;
    return {is_off ? "remote_control_off" : "remote_closed",
            fmt::format("host sent ControlClose code={}", loss.code)};
}
Reason reason_of(const link_loss::Other& loss) { return {"transport_closed", loss.text}; }
Reason reason_of(const link_loss::InputUnacknowledged&) {
    return {"input_unacknowledged", "host stopped acknowledging input"};
}
Reason reason_of(const link_loss::RefusedByClient&) {
    return {"refused_by_client", "refused by this client"};
}
Reason reason_of(const link_loss::HostScreenUnavailable& loss) {
    return {"host_screen_unavailable",
            fmt::format("host sent ControlClose code={} host_screen_unavailable kind={}",
                        protocol::ControlCloseBody::kHostScreenUnavailable,
                        protocol::capture_unavailable_name(loss.kind))};
}

SessionLinkLost from_core(const LinkLossReason& loss, Duration silence) {
    const Reason reason = std::visit([](const auto& kind) { return reason_of(kind); }, loss);
    return {std::string(reason.first), silence / 1ms, reason.second};
}

}  // namespace

VideoFrameResult session_receive_video_frame(std::int64_t session_id) {
    const auto session = OpenSessions::instance().find(session_id);
    if (!session) return {.error = session.error()};
    VideoFrameResult updates;
    auto frame = (*session)->receive_video_frame_bounded(kFrameWait);
    if (!frame) {
        updates.error = from_connect_error(frame.error());
    } else if (*frame) {
        updates.frame = show(session_id, **std::move(frame));
    }
    if (const auto change = (*session)->take_display_size_changed())
        updates.display_changed = from_core(*change);
    updates.clipboard_text = (*session)->take_clipboard_text();
    if (!updates.error && (*session)->take_clipboard_too_large())
        updates.error = from_connect_error(transport::connect_error::Protocol{"clipboard_too_large"});
    if (const auto body = (*session)->take_supported_resolutions())
        updates.supported_resolutions = from_core(*body);
    const auto link = (*session)->link_status();
    if (link.lost) updates.link_lost = from_core(*link.lost, link.since_last_downlink);
    return updates;
}

DisplayTextureResult session_attach_display_texture(std::int64_t session_id, std::int64_t texture_id) {
    const auto attached = TextureSinks::instance().attach_while_open(
        session_id, texture_id, [=] { return OpenSessions::instance().find(session_id).has_value(); });
    if (!attached) return {.error_text = attached.error()};
    return {.attached = true};
}

Outcome<ConnectErrorInfo> session_detach_display_texture(std::int64_t session_id) {
    TextureSinks::instance().detach(session_id);
    return {};
}

}  // namespace quillomar::client::bridge
