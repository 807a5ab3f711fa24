#pragma once

#include <cstdint>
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

/// Small messages that a session sends to its controller, apart from video and audio. Errors are messages for
/// the log; the caller decides whether they end the session. `label` describes the occasion in these
/// messages.
namespace quillomar::host {

/// Answers a ping once, with the same payload.
Outcome<std::string> send_pong(SessionLink& link, ByteView ping, std::string_view label);

/// Sends information about this host to the controller. Failures are only logged.
void send_host_info(SessionLink& link, std::string_view label);

/// `applied` is the new size of the video, and `display` is the area of the host's display.
Outcome<std::string> send_display_capability_ack(SessionLink& link, const protocol::HintBody& hint,
                                                 codec::Size applied, protocol::AckResult result,
                                                 const protocol::DisplayRect& display,
                                                 std::string_view label);

/// `change_id` numbers the size changes of a session. `new_capture` is true if the display is also captured
/// in the new size.
Outcome<std::string> send_display_size_changed(SessionLink& link, std::uint32_t change_id, codec::Size size,
                                               protocol::DisplaySizeReason reason, bool new_capture,
                                               std::string_view label);

Outcome<std::string> send_supported_resolutions(SessionLink& link,
                                                const protocol::SupportedResolutionsBody& resolutions,
                                                std::string_view label);

Outcome<std::string> send_test_delay_probe(SessionLink& link, const protocol::TestDelayBody& probe);

// `time_us` is the capture time of the video frame that the pointer belongs to.
Outcome<std::string> send_cursor_position(SessionLink& link, protocol::CursorPosition position,
                                          std::uint64_t time_us);
Outcome<std::string> send_cursor_shape_chunk(SessionLink& link, const protocol::CursorShapeChunk& chunk,
                                             std::uint64_t time_us);

Outcome<std::string> send_clipboard_frame(SessionLink& link, Bytes body);

/// Notifies the controller that a text of this length was copied on the host and is too long to be sent.
Outcome<std::string> send_clipboard_too_large(SessionLink& link, std::size_t length);

/// Notifies the controller that the host ends the session. `code` is one of those in ControlCloseBody.
void send_goodbye(SessionLink& link, std::uint16_t code = protocol::ControlCloseBody::kNormal);

/// Notifies the controller that the display can't be captured, before the session ends. Failures are only
/// logged.
void send_capture_unavailable(SessionLink& link, protocol::CaptureUnavailableKind kind);

}  // namespace quillomar::host
