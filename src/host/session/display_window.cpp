#include "host/session/display_window.h"

#include <fmt/format.h>

#include <algorithm>
#include <thread>

#include "host/link/control_messages.h"
#include "protocol/control/display_negotiation.h"

namespace quillomar::host {
namespace {

using codec::Size;
using protocol::Frame;
using protocol::HintBody;
using protocol::PayloadType;

constexpr Duration kRequestTimeout = 500ms;
/// If the controller's abilities got lost, its video options may still follow the hint.
constexpr Duration kWindowAfterHint = 50ms;
constexpr Duration kDesktopRestart = 7s;  // controllers wait for ten seconds
constexpr Size kSizeWithoutDisplay{256, 128};
constexpr std::string_view kLabel = "pre-stream";

Size cap_long_edge(const AdmittedSession& session, Size size, std::string_view occasion) {
    const std::uint32_t initial = initial_max_long_edge();
    const std::uint32_t requested = session.first_options ? session.first_options->max_long_edge : 0;
    const std::uint32_t cap = requested == 0 ? initial : requested;
    const auto [capped, scaled] = codec::limit_long_edge(size, cap);
    if (scaled) {
        fmt::print(
            "    [adaptive-init] {} capped to {}x{} (max long edge {}: initial {}, override {}; "
            "software-encode cap off)\n",
            occasion, capped.width, capped.height, cap, initial,
            requested == 0 ? "none" : std::to_string(requested));
    }
    return capped;
}

/// Returns the size of the video for this hint, and answers the hint.
std::expected<Size, std::string> apply_hint(AdmittedSession& session, const HintBody& hint, Size full,
                                            const protocol::DisplayRect& display) {
    const Size requested{hint.logical_width, hint.logical_height};
    const std::optional<Size> accepted = normalize_display_request(requested);
    const Size fitted = accepted ? codec::fit_capture_size(full, *accepted, capture_native_enabled()) : full;
    const Size applied = cap_long_edge(session, fitted, "initial encode dims");
    const protocol::AckResult result = answer_to_hint(hint, applied);
    fmt::print("    hint received: request_seq={} {}x{} @ {:.1f}x DPI reason={} → {} applied={}x{}\n",
               hint.hint_id, requested.width, requested.height, hint.dpi_scale_x1000 / 1000.0,
               base::debug(hint.reason), base::debug(result), applied.width, applied.height);
    TRY_DO(send_display_capability_ack(session.link, hint, applied, result, display,
                                       "initial display capability"));
    return applied;
}

/// Returns true if the controller sends nothing else before the video starts.
bool has_sent_everything(const AdmittedSession& session, const std::optional<HintBody>& hint) {
    if (!hint) return false;
    if (session.first_options) return true;
    return session.abilities &&
           (session.abilities->capabilities & protocol::HostInfoRequestBody::kOptionsAfterHint) == 0;
}

/// Waits for the controller's hint, and for the video options that may follow it. Returns std::nullopt if
/// there is no hint in time.
std::expected<std::optional<HintBody>, std::string> receive_first_requests(AdmittedSession& session) {
    SessionLink& link = session.link;
    Instant deadline = base::monotonic_now() + kRequestTimeout;
    std::optional<HintBody> hint;
    while (!has_sent_everything(session, hint)) {
        auto received = link.listener.recv_frame(deadline);
        if (!received) break;
        Frame& frame = received->frame;
        if ((frame.flags & Frame::kFlagEncrypted) == 0) {
            session.last_answer.resend_if_repeated(*received, link.listener);
            continue;
        }
        if (frame.payload_type == PayloadType::AuthPassword) {
            TRY_DO(answer_repeated_password(link, frame));
            continue;
        }
        if (!link.open(frame)) continue;
        if (frame.payload_type == PayloadType::ControlHostInfoRequest) {
            session.answer_host_info_request(frame.payload, kLabel);
        } else if (frame.payload_type == PayloadType::ControlPing) {
            TRY_DO(send_pong(link, frame.payload, kLabel));
        } else if (frame.payload_type == PayloadType::ControlVideoOptions) {
            if (auto options = protocol::VideoOptionsBody::decode(frame.payload))
                session.first_options = *options;
        } else if (frame.payload_type == PayloadType::DisplayCapabilityHint) {
            auto decoded = HintBody::decode(frame.payload);
            if (!decoded) return fail("parse hint: " + base::debug(decoded.error()));
            hint = *std::move(decoded);
            if (!session.abilities) deadline = std::min(deadline, base::monotonic_now() + kWindowAfterHint);
        } else {
            break;
        }
    }
    return hint;
}

Size full_size(const std::optional<PrimaryDisplayGeometry>& display) {
    return display ? display->encode : kSizeWithoutDisplay;
}

}  // namespace

RebuildTarget default_first_target(const std::optional<PrimaryDisplayGeometry>& display) {
    return {.display = display ? display->id : DisplayId(),
            .size = codec::limit_long_edge(full_size(display), initial_max_long_edge()).size,
            .codec = VideoCodec::H264};
}

std::expected<Size, std::string> negotiate_first_size(AdmittedSession& session, PlatformBackend& backend,
                                                      std::optional<PrimaryDisplayGeometry>& display) {
    TRY(const std::optional<HintBody> hint, receive_first_requests(session));
    const Instant deadline = base::monotonic_now() + kDesktopRestart;
    while (!display && base::monotonic_now() < deadline && !session.link.listener.closed()) {
        display = primary_display_geometry(backend);
        if (display || backend.list_displays()) break;  // the desktop is running, and may never get a display
        std::this_thread::sleep_for(100ms);
    }
    const Size full = full_size(display);
    fmt::print("    default capture dims selected: {}x{}\n", full.width, full.height);
    const protocol::DisplayRect area =
        display ? display->area : protocol::DisplayRect{0, 0, full.width, full.height};
    if (hint) return apply_hint(session, *hint, full, area);
    return cap_long_edge(session, full, "no hint received; initial encode dims");
}

}  // namespace quillomar::host
