#include "host/session/display_window.h"

#include <fmt/format.h>

#include <algorithm>

#include "host/link/control_messages.h"
#include "protocol/control/display_negotiation.h"

namespace quillomar::host {
namespace {

using codec::Size;
using protocol::Frame;
using protocol::HintBody;
using protocol::PayloadType;

constexpr Duration kWindow = 500ms;
constexpr Size kWithoutDisplay{256, 128};
constexpr std::string_view kLabel = "pre-stream";

Size cap_long_edge(Size size, std::string_view occasion) {
    const std::uint32_t cap = initial_max_long_edge();
    const auto [capped, scaled] = codec::limit_long_edge(size, cap);
    if (scaled) {
        fmt::print(
            "    [adaptive-init] {} capped to {}x{} (max long edge {}: initial {}, override none; "
            "software-encode cap off)\n",
            occasion, capped.width, capped.height, cap, cap);
    }
    return capped;
}

/// The picture's size by the controller's hint, which it answers.
std::expected<Size, std::string> apply_hint(SessionLink& link, const HintBody& hint, Size full,
                                            const protocol::DisplayRect& display) {
    const Size wanted{hint.logical_width, hint.logical_height};
    const std::optional<Size> accepted = normalise_display_request(wanted);
    const Size fitted = accepted ? codec::fit_capture_size(full, *accepted, capture_native_enabled()) : full;
    const Size applied = cap_long_edge(fitted, "initial encode dims");
    const protocol::AckResult result = answer_to_hint(hint, applied);
    fmt::print("    hint received: request_seq={} {}x{} @ {:.1f}x DPI reason={} → {} applied={}x{}\n",
               hint.hint_id, wanted.width, wanted.height, hint.dpi_scale_x1000 / 1000.0,
               base::debug(hint.reason), base::debug(result), applied.width, applied.height);
    TRY_DO(send_display_capability_ack(link, hint, applied, result, display, "initial display capability"));
    return applied;
}

/// The controller's hint, if it comes in time.
std::expected<std::optional<HintBody>, std::string> await_hint(AdmittedSession& session) {
    SessionLink& link = session.link;
    const Instant deadline = base::monotonic_now() + kWindow;
    while (true) {
        auto received = link.listener.recv_frame(deadline);
        if (!received) return std::nullopt;
        Frame& frame = received->frame;
        if ((frame.flags & Frame::kFlagEncrypted) == 0) {
            session.last_answer.repeat_for(*received, link.listener);
            continue;
        }
        const PayloadType type = frame.payload_type;
        if (type == PayloadType::ControlHostInfoRequest && frame.channel == protocol::Channel::Control) {
            session.answer_host_info_request(frame, kLabel);
            continue;
        }
        if (type == PayloadType::AuthPassword) {
            TRY_DO(confirm_password(link, frame));
            continue;
        }
        if (type != PayloadType::ControlPing && type != PayloadType::DisplayCapabilityHint) {
            return std::nullopt;
        }
        const std::string complaint =
            fmt::format("    [session] ignoring undecryptable pre-stream {}", base::debug(type));
        if (!link.open(frame, complaint)) continue;
        if (type == PayloadType::ControlPing) {
            TRY_DO(send_pong(link, frame.payload, kLabel));
            continue;
        }
        auto hint = HintBody::decode(frame.payload);
        if (!hint) return fail("parse hint: " + base::debug(hint.error()));
        return *std::move(hint);
    }
}

Size full_size(const std::optional<PrimaryDisplayGeometry>& display) {
    return display ? display->encode : kWithoutDisplay;
}

}  // namespace

Size usual_first_size(const std::optional<PrimaryDisplayGeometry>& display) {
    return codec::limit_long_edge(full_size(display), initial_max_long_edge()).size;
}

std::expected<Size, std::string> negotiate_first_size(AdmittedSession& session,
                                                      const std::optional<PrimaryDisplayGeometry>& display) {
    const Size full = full_size(display);
    fmt::print("    default capture dims selected: {}x{}\n", full.width, full.height);
    TRY(const std::optional<HintBody> hint, await_hint(session));
    const protocol::DisplayRect area =
        display ? display->area : protocol::DisplayRect{0, 0, full.width, full.height};
    if (hint) return apply_hint(session.link, *hint, full, area);
    return cap_long_edge(full, "no hint received; initial encode dims");
}

}  // namespace quillomar::host
