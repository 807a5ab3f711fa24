#pragma once

#include "base/result.h"
#include "client/bridge/session_records.h"

/// What the user interface tells a session and its host. None of these waits.
namespace quillomar::client::bridge {

using Told = Outcome<ConnectErrorInfo>;

Told session_send_input_event(std::int64_t session_id, const InputEvent& event);
Told session_send_clipboard_text(std::int64_t session_id, const std::string& text);
Told session_apply_video_options(std::int64_t session_id, const VideoOptions& options);
Told session_set_display_resolution(std::int64_t session_id, std::uint32_t display_index, std::uint32_t width,
                                    std::uint32_t height, bool reset, bool hidpi, std::uint32_t request_id);
/// Whether anyone sees the session's pictures.
Told session_set_visible(std::int64_t session_id, bool visible);
Told session_set_audio_muted(std::int64_t session_id, bool muted);

// For all sessions

void set_audio_muted(bool muted);
/// Sound plays only in the foreground. Reports are numbered in each epoch, and late ones ignored; the answer
/// is a note for people.
std::string audio_set_app_foreground(bool foreground, std::uint64_t sequence, std::uint64_t epoch);

}  // namespace quillomar::client::bridge
