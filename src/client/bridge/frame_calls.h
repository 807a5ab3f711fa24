#pragma once

#include "base/result.h"
#include "client/bridge/session_records.h"

/// How the user interface gets to see a session.
namespace quillomar::client::bridge {

/// What is new in a session; waits 100 ms at most for a picture, which goes to the session's texture, else to
/// where quillomar_frame_acquire() finds it.
VideoFrameResult session_receive_video_frame(std::int64_t session_id);

DisplayTextureResult session_attach_display_texture(std::int64_t session_id, std::int64_t texture_id);
Outcome<ConnectErrorInfo> session_detach_display_texture(std::int64_t session_id);

}  // namespace quillomar::client::bridge
