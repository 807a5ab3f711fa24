#pragma once

#include <algorithm>

#include "base/video_codec.h"
#include "client/bridge/connect_records.h"

/// Video, input, settings and statistics of a session, as the user interface sees them.
namespace quillomar::client::bridge {

// Video and events

/// Part of the host's desktop that the video shows, in pixels.
struct RemoteDisplayRectDto {
    std::int32_t x = 0;
    std::int32_t y = 0;
    std::int32_t width = 0;
    std::int32_t height = 0;
    JSON_RECORD(RemoteDisplayRectDto, x, y, width, height)
};
/// The location of a video frame's pixels: a slot for quillomar_frame_acquire(), or a texture.
enum class DisplayPathDto : std::int32_t { FrameSlot, Texture };
JSON_ENUM(DisplayPathDto)
struct VideoFrame {
    std::int32_t width = 0;
    std::int32_t height = 0;
    std::int64_t slot_frame_id = 0;  ///< 0: no frame can be acquired
    DisplayPathDto display_path{};
    std::int64_t route_us = 0;
    std::string route_note = {};   ///< why the frame couldn't be shown or stored
    std::int64_t captured_us = 0;  ///< host's clock
    std::optional<double> cursor_x = {};
    std::optional<double> cursor_y = {};
    std::optional<std::int64_t> cursor_shape_id = {};
    std::optional<std::int32_t> cursor_width = {};
    std::optional<std::int32_t> cursor_height = {};
    std::optional<std::int32_t> cursor_hot_x = {};
    std::optional<std::int32_t> cursor_hot_y = {};
    Bytes cursor_image = {};  ///< R, G, B, A
    std::optional<RemoteDisplayRectDto> display_rect = {};
    JSON_RECORD(VideoFrame, width, height, slot_frame_id, display_path, route_us, route_note, captured_us,
                cursor_x, cursor_y, cursor_shape_id, cursor_width, cursor_height, cursor_hot_x, cursor_hot_y,
                cursor_image, display_rect)
};
/// The size of the host's video has changed. `detail` is always 0. `tag` is 3 if the host has restarted the
/// screen capture, otherwise 5.
struct DisplaySizeChanged {
    std::int32_t change_seq = 0;
    std::int32_t width = 0;
    std::int32_t height = 0;
    std::int32_t detail = 0;
    std::string reason;
    std::int32_t tag = 0;
    std::int64_t host_time_us = 0;
    JSON_RECORD(DisplaySizeChanged, change_seq, width, height, detail, reason, tag, host_time_us)
};
struct SupportedResolutionMode {
    std::int32_t width = 0;
    std::int32_t height = 0;
    std::int32_t refresh_hz = 0;
    bool hidpi = false;
    std::int32_t pixel_width = 0;
    std::int32_t pixel_height = 0;
    JSON_RECORD(SupportedResolutionMode, width, height, refresh_hz, hidpi, pixel_width, pixel_height)
};
/// Display modes that the host supports. Sizes without "pixel" in their names are logical sizes.
struct SupportedResolutions {
    std::int32_t display_index = 0;
    std::vector<SupportedResolutionMode> modes = {};
    std::int32_t original_width = 0;
    std::int32_t original_height = 0;
    std::int32_t current_width = 0;
    std::int32_t current_height = 0;
    std::int32_t current_pixel_width = 0;
    std::int32_t current_pixel_height = 0;
    std::optional<bool> current_hidpi = {};
    std::optional<bool> original_hidpi = {};
    std::int32_t request_id = 0;  ///< id of the request that this answers, or 0
    JSON_RECORD(SupportedResolutions, display_index, modes, original_width, original_height, current_width,
                current_height, current_pixel_width, current_pixel_height, current_hidpi, original_hidpi,
                request_id)
};
struct SessionLinkLost {
    std::string code;
    std::int64_t downlink_idle_ms = 0;
    std::string message;
    JSON_RECORD(SessionLinkLost, code, downlink_idle_ms, message)
};
/// Everything that is new since the last call. Only `link_lost` is repeated in every result.
struct VideoFrameResult {
    std::optional<VideoFrame> frame = {};
    std::optional<ConnectErrorInfo> error = {};
    std::optional<DisplaySizeChanged> display_changed = {};
    std::optional<std::string> clipboard_text = {};
    std::optional<SupportedResolutions> supported_resolutions = {};
    std::optional<SessionLinkLost> link_lost = {};
    JSON_RECORD(VideoFrameResult, frame, error, display_changed, clipboard_text, supported_resolutions,
                link_lost)
};
struct DisplayTextureResult {
    bool attached = false;
    std::string error_text = {};
    JSON_RECORD(DisplayTextureResult, attached, error_text)
};

// Input and settings

enum class InputEventKind : std::int32_t { Keyboard, Mouse, Scroll, Pen };
JSON_ENUM(InputEventKind)
enum class KeyAction : std::int32_t { Down, Up, TextCommit };
JSON_ENUM(KeyAction)
enum class PointerActionDto : std::int32_t { Move, ButtonDown, ButtonUp, Hover };
JSON_ENUM(PointerActionDto)
enum class ScrollAxisDto : std::int32_t { Vertical, Horizontal, Both };
JSON_ENUM(ScrollAxisDto)
enum class ScrollPhaseDto : std::int32_t { Begin, Update, End, DiscreteTick };
JSON_ENUM(ScrollPhaseDto)
enum class PenActionDto : std::int32_t { Down, Move, Up, Hover, Cancel };
JSON_ENUM(PenActionDto)

/// An input event of the user. Each kind uses only the fields for its device. Positions, distances and
/// pressures have 16 fractional bits. `repeat` and `key_extra_1` are 1 if a held key repeats. `pen_id` and
/// `pen_extra_1` to `pen_extra_3` reach the host's desktop, which ignores the latter. All other fields with
/// "extra" in their names are transmitted, but not used.
struct InputEvent {
    InputEventKind kind{};
    std::int64_t event_id = 0;
    std::int64_t client_time_us = 0;
    std::int32_t extra_1 = 0;
    std::int32_t extra_2 = 0;
    std::int32_t modifiers = 0;
    std::int32_t repeat = 0;
    std::int32_t hid_usage = 0;
    std::int32_t code_point = 0;
    KeyAction key_action{};
    std::int32_t key_extra_1 = 0;
    std::int32_t key_extra_2 = 0;
    PointerActionDto pointer_action{};
    std::int32_t buttons = 0;
    std::int32_t x = 0;
    std::int32_t y = 0;
    std::int32_t mouse_extra_1 = 0;
    std::int32_t mouse_extra_2 = 0;
    std::int32_t mouse_extra_3 = 0;
    ScrollAxisDto scroll_axis{};
    ScrollPhaseDto scroll_phase{};
    std::int32_t scroll_dx = 0;
    std::int32_t scroll_dy = 0;
    PenActionDto pen_action{};
    std::int32_t pen_id = 0;
    std::int32_t pen_pressure = 0;
    std::int32_t pen_extra_1 = 0;
    std::int32_t pen_extra_2 = 0;
    std::int32_t pen_extra_3 = 0;
    std::int32_t pen_eraser = 0;
    JSON_RECORD(InputEvent, kind, event_id, client_time_us, extra_1, extra_2, modifiers, repeat, hid_usage,
                code_point, key_action, key_extra_1, key_extra_2, pointer_action, buttons, x, y,
                mouse_extra_1, mouse_extra_2, mouse_extra_3, scroll_axis, scroll_phase, scroll_dx, scroll_dy,
                pen_action, pen_id, pen_pressure, pen_extra_1, pen_extra_2, pen_extra_3, pen_eraser)
};

enum class QualityPresetDto : std::int32_t { Best, Balanced, Low, Custom };
JSON_ENUM(QualityPresetDto)
struct VideoOptions {
    QualityPresetDto quality_preset{};
    double custom_ratio = 1;
    std::int32_t max_long_edge = 0;  ///< in pixels; 0: no limit
    std::int32_t codec = 0;          ///< ignored; the codec preference is used instead
    JSON_RECORD(VideoOptions, quality_preset, custom_ratio, max_long_edge, codec)
};

/// The codecs that the user can prefer. std::nullopt means no preference. Calls and stored settings refer to
/// them by their positions in this array.
inline constexpr std::optional<VideoCodec> kCodecPreferences[] = {
    {}, VideoCodec::H264, VideoCodec::Vp9, VideoCodec::Vp8, VideoCodec::Av1, VideoCodec::H265};
constexpr std::int32_t preference_number(std::optional<VideoCodec> codec) {
    return static_cast<std::int32_t>(std::ranges::find(kCodecPreferences, codec) - kCodecPreferences);
}
static_assert(
    [] {
        for (int number = 0; number < 256; ++number) {
            const auto codec = base::enumerator<VideoCodec>(static_cast<std::uint8_t>(number));
            if (preference_number(codec) == std::ssize(kCodecPreferences)) return false;
        }
        return true;
    }(),
    "a codec is missing in kCodecPreferences");

// Statistics

struct AudioReceiveStats {
    std::string state;  ///< "not_started", "playing", "interrupted", "disabled", "paused" or "closed"
    std::string error_text;
    std::string info_text;
    std::string device_name;
    std::int64_t sample_rate = 0;
    std::int32_t channels = 0;
    std::int64_t packets_received = 0;
    /// Packets that were accepted for playback.
    std::int64_t packets_gated = 0;
    std::int64_t packets_dropped = 0;
    std::int64_t packets_decoded = 0;
    std::int64_t decode_errors = 0;
    std::int64_t overflows = 0;
    std::int64_t clipped = 0;
    std::int64_t frames_played = 0;  ///< one frame contains one sample per channel
    std::int64_t underruns = 0;
    std::int64_t callbacks = 0;
    std::int64_t stream_errors = 0;
    std::int64_t open_attempts = 0;
    std::int64_t reopens = 0;
    JSON_RECORD(AudioReceiveStats, state, error_text, info_text, device_name, sample_rate, channels,
                packets_received, packets_gated, packets_dropped, packets_decoded, decode_errors, overflows,
                clipped, frames_played, underruns, callbacks, stream_errors, open_attempts, reopens)
};
/// Statistics since the session's start. `decode_us` is the time for the last frame, `decode_avg_us` the
/// average of all frames, and `decoder_total_us` a moving average.
struct VideoReceiveStats {
    std::int64_t frames_decoded = 0;
    double fps = 0;
    std::int64_t packets_received = 0;
    std::string codec;
    std::int32_t width = 0;
    std::int32_t height = 0;
    std::int64_t bytes_received = 0;
    std::int64_t frames_in_progress = 0;
    std::int64_t chunks_in_progress = 0;
    double rx_kbps = 0;
    double loss_percent = 0;
    std::int64_t repair_messages = 0;
    std::int64_t repair_chunks = 0;  ///< chunks requested in these messages
    std::int64_t decode_us = 0;
    std::int64_t decode_avg_us = 0;
    std::int64_t decoder_total_us = 0;
    bool timing_available = false;  ///< always false: the following four fields aren't measured
    std::int64_t readback_us = 0;
    std::int64_t convert_us = 0;
    std::int32_t convert_count = 0;
    std::int64_t worker_pipe_us = 0;
    std::int64_t latency_us = 0;  ///< half of the round-trip time
    std::int64_t queue_len = 0;
    std::int64_t queue_cap = 0;
    std::int64_t frames_incomplete = 0;
    std::int64_t frames_superseded = 0;
    std::int64_t frames_received = 0;
    std::int64_t drops_key_wait = 0;
    std::int64_t drops_queue_full = 0;
    std::int64_t frames_to_display = 0;
    std::int64_t frames_late = 0;
    std::int64_t gaps_held = 0;
    std::int64_t gaps_gave_up = 0;
    std::int64_t decoder_issues = 0;
    std::string decoder_issue;
    AudioReceiveStats audio;
    /// Time since the host's last message.
    std::optional<std::int64_t> last_heard_ms;
    JSON_RECORD(VideoReceiveStats, frames_decoded, fps, packets_received, codec, width, height,
                bytes_received, frames_in_progress, chunks_in_progress, rx_kbps, loss_percent,
                repair_messages, repair_chunks, decode_us, decode_avg_us, decoder_total_us, timing_available,
                readback_us, convert_us, convert_count, worker_pipe_us, latency_us, queue_len, queue_cap,
                frames_incomplete, frames_superseded, frames_received, drops_key_wait, drops_queue_full,
                frames_to_display, frames_late, gaps_held, gaps_gave_up, decoder_issues, decoder_issue, audio,
                last_heard_ms)
};

}  // namespace quillomar::client::bridge
