#pragma once

#include "base/result.h"
#include "client/bridge/session_records.h"

/// Sends input, text and settings from the user interface to a session. These functions don't block.
namespace quillomar::client::bridge {

using CommandResult = Outcome<ConnectErrorInfo>;

CommandResult session_send_input_event(std::int64_t session_id, const InputEvent& event);
CommandResult session_send_clipboard_text(std::int64_t session_id, const std::string& text);
CommandResult session_apply_video_options(std::int64_t session_id, const VideoOptions& options);
CommandResult session_set_display_resolution(std::int64_t session_id, std::uint32_t display_index,
                                             std::uint32_t width, std::uint32_t height, bool reset,
                                             bool hidpi, std::uint32_t request_id);
/// Sets whether the session's video is visible to the user.
CommandResult session_set_visible(std::int64_t session_id, bool visible);
CommandResult session_set_audio_muted(std::int64_t session_id, bool muted);

// Apply to all sessions

void set_audio_muted(bool muted);
/// Reports whether the app is in the foreground, because audio is played only then. The caller counts its
/// reports in `sequence`, starting at 1 in each `epoch`. Late reports are ignored. Returns a note for
/// diagnostics.
std::string audio_set_app_foreground(bool foreground, std::uint64_t sequence, std::uint64_t epoch);

}  // namespace quillomar::client::bridge
