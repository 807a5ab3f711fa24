#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "codec/size_fitting.h"
#include "host/link/session_link.h"
#include "protocol/control/control_close.h"
#include "protocol/control/display_negotiation.h"
#include "protocol/control/display_resolution.h"
#include "protocol/control/host_info.h"
#include "protocol/control/test_delay.h"
#include "protocol/video/cursor.h"

/// The small messages that a session sends its controller beside video. An error is a text for the log;
/// whether it ends the session, the caller decides. A `label` names the occasion in that text.
namespace quillomar::host {

/// Gives a ping's payload back, once.
Outcome<std::string> send_pong(SessionLink& link, ByteView ping, std::string_view label);

/// Tells the controller what this host is. Returns what the request says of the controller; nothing when it
/// didn't decrypt.
std::optional<protocol::HostInfoRequestBody> answer_host_info_request(SessionLink& link,
                                                                      protocol::Frame& request,
                                                                      std::string_view label);

/// `applied`: the size of the picture from now on; `display`: where the host's display lies.
Outcome<std::string> send_display_capability_ack(SessionLink& link, const protocol::HintBody& hint,
                                                 codec::Size applied, protocol::AckResult result,
                                                 const protocol::DisplayRect& display,
                                                 std::string_view label);

/// `change_id` counts the changes of a session; `new_capture`: the size is also captured anew.
Outcome<std::string> send_display_size_changed(SessionLink& link, std::uint32_t change_id, codec::Size size,
                                               protocol::DisplaySizeReason reason, bool new_capture,
                                               std::string_view label);

Outcome<std::string> send_supported_resolutions(SessionLink& link,
                                                const protocol::SupportedResolutionsBody& resolutions,
                                                std::string_view label);

Outcome<std::string> send_test_delay_probe(SessionLink& link, const protocol::TestDelayBody& probe);

// The time is that of the picture to which the pointer belongs.
Outcome<std::string> send_cursor_position(SessionLink& link, protocol::CursorPosition position,
                                          std::uint64_t time_us);
Outcome<std::string> send_cursor_shape_chunk(SessionLink& link, const protocol::CursorShapeChunk& chunk,
                                             std::uint64_t time_us);

Outcome<std::string> send_clipboard_frame(SessionLink& link, Bytes body);

/// Notifies the controller that a text of this length was copied on the host and is too long to be sent.
Outcome<std::string> send_clipboard_too_large(SessionLink& link, std::size_t length);

/// The last message of a session that the host ends.
void send_goodbye(SessionLink& link);

/// The last message of a session whose display can't be captured. A failure is only logged.
void send_capture_unavailable(SessionLink& link, protocol::CaptureUnavailableKind kind);

}  // namespace quillomar::host
