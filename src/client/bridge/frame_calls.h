#pragma once

#include "base/result.h"
#include "client/bridge/session_records.h"

/// Video frames and events of a session.
namespace quillomar::client::bridge {

/// Returns everything that is new in a session. Blocks for up to 100 ms until there is a video frame or an
/// event. Shows the frame in the session's texture if it has one, otherwise keeps it for
/// quillomar_frame_acquire().
VideoFrameResult session_receive_video_frame(std::int64_t session_id);

DisplayTextureResult session_attach_display_texture(std::int64_t session_id, std::int64_t texture_id);
Outcome<ConnectErrorInfo> session_detach_display_texture(std::int64_t session_id);

}  // namespace quillomar::client::bridge
