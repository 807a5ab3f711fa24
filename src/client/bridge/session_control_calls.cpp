#include "client/bridge/session_control_calls.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "client/audio/audio_lifecycle.h"
#include "client/audio/sample_buffer.h"
#include "client/bridge/call_errors.h"
#include "client/bridge/input_packet.h"
#include "client/bridge/open_sessions.h"
#include "client/bridge/saturated.h"

namespace quillomar::client::bridge {
namespace {

CommandResult send_command(std::int64_t session_id, const SessionCommand& command) {
    TRY(const auto session, OpenSessions::instance().find(session_id));
    const auto sent = session->command_sender().send(command);
    if (!sent) return fail(from_connect_error(sent.error()));
    return {};
}

protocol::QualityPreset wire(QualityPresetDto preset) {
    using enum protocol::QualityPreset;
    switch (preset) {
        case QualityPresetDto::Best: return Best;
        case QualityPresetDto::Balanced: return Balanced;
        case QualityPresetDto::Low: return Low;
        case QualityPresetDto::Custom: return Custom;
    }
    std::unreachable();
}

}  // namespace

CommandResult session_send_input_event(std::int64_t session_id, const InputEvent& event) {
    const protocol::InputEventPacket packet = input_packet(event);
    // Hosts end the session if they receive an invalid event.
    const auto readable = protocol::InputEventPacket::decode(packet.encode().value());
    if (!readable) return invalid_params(base::debug(readable.error()), "invalid_input_event");
    return send_command(session_id, session_command::Input{packet});
}

CommandResult session_send_clipboard_text(std::int64_t session_id, const std::string& text) {
    return send_command(session_id, session_command::Clipboard{text});
}

CommandResult session_apply_video_options(std::int64_t session_id, const VideoOptions& options) {
    constexpr double kMax = std::numeric_limits<std::uint16_t>::max();
    const double ratio_milli = std::round(options.custom_ratio * 1000);
    const auto body = protocol::VideoOptionsBody::make(
        wire(options.quality_preset),
        ratio_milli > 0 ? static_cast<std::uint16_t>(std::min(ratio_milli, kMax)) : std::uint16_t{0},
        unsigned_field<std::uint16_t>(options.max_long_edge), VideoCodec::Vp9);
    if (!body) return invalid_params(base::debug(body.error()), "invalid_video_options");
    return send_command(session_id, session_command::VideoOptions{*body});
}

CommandResult session_set_display_resolution(std::int64_t session_id, std::uint32_t display_index,
                                             std::uint32_t width, std::uint32_t height, bool reset,
                                             bool hidpi, std::uint32_t request_id) {
    constexpr std::uint32_t kMax = std::numeric_limits<std::uint16_t>::max();
    if (request_id > kMax)
        return invalid_params("display request id must fit in u16", "invalid_display_request_seq");
    if (display_index > std::numeric_limits<std::uint8_t>::max())
        return invalid_params("display index must fit in u8", "invalid_display_index");
    if (width > kMax) return invalid_params("display width must fit in u16", "invalid_display_width");
    if (height > kMax) return invalid_params("display height must fit in u16", "invalid_display_height");
    auto body = protocol::SetDisplayResolutionBody::make(
        static_cast<std::uint8_t>(display_index), static_cast<std::uint16_t>(width),
        static_cast<std::uint16_t>(height), reset ? protocol::SetDisplayResolutionBody::kReset : 0, hidpi);
    if (!body) return invalid_params(base::debug(body.error()), "invalid_display_resolution");
    body->display_request_seq = static_cast<std::uint16_t>(request_id);
    return send_command(session_id, session_command::SetDisplayResolution{*body});
}

CommandResult session_set_visible(std::int64_t session_id, bool visible) {
    return send_command(session_id, session_command::SetVisible{visible});
}

CommandResult session_set_audio_muted(std::int64_t session_id, bool muted) {
    TRY(const auto session, OpenSessions::instance().find(session_id));
    session->set_audio_muted(muted);
    return {};
}

void set_audio_muted(bool muted) { set_muted(muted); }

std::string audio_set_app_foreground(bool foreground, std::uint64_t sequence, std::uint64_t epoch) {
    return AudioLifecycle::instance().report(foreground, sequence, epoch);
}

}  // namespace quillomar::client::bridge
