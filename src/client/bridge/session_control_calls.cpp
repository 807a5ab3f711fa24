#include "client/bridge/session_control_calls.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "client/audio/audio_lifecycle.h"
#include "client/audio/playout.h"
#include "client/bridge/call_errors.h"
#include "client/bridge/open_sessions.h"

namespace quillomar::client::bridge {
namespace {

Told tell(std::int64_t session_id, const SessionCommand& command) {
    TRY(const auto session, OpenSessions::of_process().find(session_id));
    const auto sent = session->command_sender().send(command);
    if (!sent) return fail(from_connect_error(sent.error()));
    return {};
}

/// A field that the wire has without a sign, perhaps shorter.
template <typename Field>
Field field(std::int64_t value) {
    constexpr auto kMost = std::numeric_limits<Field>::max();
    if (std::cmp_greater(value, kMost)) return kMost;
    return static_cast<Field>(std::max<std::int64_t>(value, 0));
}

/// The wire has eight mouse buttons, and some mice more.
std::uint16_t mouse_buttons(std::int32_t pressed) { return static_cast<std::uint8_t>(std::max(pressed, 0)); }

/// The wire counts from 1 what the interface counts from 0.
template <typename Wire, typename Member>
Wire wire(Member member) {
    return static_cast<Wire>(static_cast<std::int32_t>(member) + 1);
}

protocol::PenAction wire(PenActionDto action) {
    using protocol::PenAction;
    switch (action) {
        case PenActionDto::Down: return PenAction::Down;
        case PenActionDto::Move: return PenAction::Move;
        case PenActionDto::Up: return PenAction::Up;
        case PenActionDto::Hover: return PenAction::Hover;
        default: return PenAction::Cancel;
    }
}

decltype(protocol::InputEventPacket::body) body_of(const InputEvent& event) {
    const auto x = field<std::uint32_t>(event.x);
    const auto y = field<std::uint32_t>(event.y);
    switch (event.kind) {
        case InputEventKind::Keyboard:
            return protocol::KeyboardPayload{.hid_usage = field<std::uint32_t>(event.hid_usage),
                                             .logical_codepoint = field<std::uint32_t>(event.code_point),
                                             .action = wire<protocol::KeyEventAction>(event.key_action),
                                             .key_extra_1 = field<std::uint8_t>(event.key_extra_1),
                                             .key_extra_2 = field<std::uint8_t>(event.key_extra_2)};
        case InputEventKind::Mouse:
            return protocol::MousePayload{.action = wire<protocol::PointerAction>(event.pointer_action),
                                          .buttons = mouse_buttons(event.buttons),
                                          .x = x,
                                          .y = y,
                                          .spare_1 = static_cast<std::uint32_t>(event.mouse_extra_1),
                                          .spare_2 = static_cast<std::uint32_t>(event.mouse_extra_2),
                                          .spare_3 = field<std::uint16_t>(event.mouse_extra_3)};
        case InputEventKind::Scroll:
            return protocol::ScrollPayload{.axis = wire<protocol::ScrollAxis>(event.scroll_axis),
                                           .phase = wire<protocol::ScrollPhase>(event.scroll_phase),
                                           .delta_x = event.scroll_dx,
                                           .delta_y = event.scroll_dy,
                                           .x = x,
                                           .y = y};
        default:
            return protocol::PenPayload{.action = wire(event.pen_action),
                                        .pen_scalar_1 = field<std::uint16_t>(event.pen_id),
                                        .x = x,
                                        .y = y,
                                        .pen_word = field<std::uint32_t>(event.pen_pressure),
                                        .pen_scalar_2 = field<std::uint16_t>(event.pen_extra_1),
                                        .pen_scalar_3 = field<std::uint16_t>(event.pen_extra_2),
                                        .pen_scalar_4 = field<std::uint16_t>(event.pen_extra_3),
                                        .buttons = field<std::uint16_t>(event.buttons),
                                        .eraser = event.pen_eraser > 0};
    }
}

}  // namespace

Told session_send_input_event(std::int64_t session_id, const InputEvent& event) {
    const protocol::InputEventPacket packet{.event_id = field<std::uint64_t>(event.event_id),
                                            .client_time_us = field<std::uint64_t>(event.client_time_us),
                                            .extra_1 = field<std::uint32_t>(event.extra_1),
                                            .extra_2 = field<std::uint32_t>(event.extra_2),
                                            .modifiers = field<std::uint16_t>(event.modifiers),
                                            .semantic_flags = field<std::uint16_t>(event.repeat),
                                            .body = body_of(event)};
    // A host ends the session when it can't read an event.
    const auto readable = protocol::InputEventPacket::decode(packet.encode().value());
    if (!readable) return invalid_params(base::debug(readable.error()), "invalid_input_event");
    return tell(session_id, session_command::Input{packet});
}

Told session_send_clipboard_text(std::int64_t session_id, const std::string& text) {
    return tell(session_id, session_command::Clipboard{text});
}

Told session_apply_video_options(std::int64_t session_id, const VideoOptions& options) {
    constexpr double kMost = std::numeric_limits<std::uint16_t>::max();
    const double ratio_milli = std::round(options.custom_ratio * 1000);
    const auto body = protocol::VideoOptionsBody::make(
        wire<protocol::QualityPreset>(options.quality_preset),
        ratio_milli > 0 ? static_cast<std::uint16_t>(std::min(ratio_milli, kMost)) : std::uint16_t{0},
        field<std::uint16_t>(options.max_long_edge), wire<protocol::VideoCodec>(options.codec));
    if (!body) return invalid_params(base::debug(body.error()), "invalid_video_options");
    return tell(session_id, session_command::VideoOptions{*body});
}

Told session_set_display_resolution(std::int64_t session_id, std::uint32_t display_index, std::uint32_t width,
                                    std::uint32_t height, bool reset, bool hidpi, std::uint32_t request_id) {
    constexpr std::uint32_t kMost = std::numeric_limits<std::uint16_t>::max();
    if (request_id > kMost)
        return invalid_params("display request id must fit in u16", "invalid_display_request_seq");
    if (display_index > std::numeric_limits<std::uint8_t>::max())
        return invalid_params("display index must fit in u8", "invalid_display_index");
    if (width > kMost) return invalid_params("display width must fit in u16", "invalid_display_width");
    if (height > kMost) return invalid_params("display height must fit in u16", "invalid_display_height");
    auto body = protocol::SetDisplayResolutionBody::make(
        static_cast<std::uint8_t>(display_index), static_cast<std::uint16_t>(width),
        static_cast<std::uint16_t>(height), reset ? protocol::SetDisplayResolutionBody::kReset : 0, hidpi);
    if (!body) return invalid_params(base::debug(body.error()), "invalid_display_resolution");
    body->display_request_seq = static_cast<std::uint16_t>(request_id);
    return tell(session_id, session_command::SetDisplayResolution{*body});
}

Told session_set_visible(std::int64_t session_id, bool visible) {
    return tell(session_id, session_command::SetVisible{visible});
}

Told session_set_audio_muted(std::int64_t session_id, bool muted) {
    TRY(const auto session, OpenSessions::of_process().find(session_id));
    session->set_audio_muted(muted);
    return {};
}

void set_audio_muted(bool muted) { set_muted(muted); }

std::string audio_set_app_foreground(bool foreground, std::uint64_t sequence, std::uint64_t epoch) {
    return AudioLifecycle::of_process().report(foreground, sequence, epoch);
}

}  // namespace quillomar::client::bridge
