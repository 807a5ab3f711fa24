#pragma once

#include <expected>
#include <optional>
#include <string>

#include "codec/size_fitting.h"
#include "host/session/session_handshake.h"
#include "host/video/video_pipeline.h"
#include "protocol/control/display_negotiation.h"

namespace quillomar::host {

/// A size that a controller asks for, made encodable; nothing when it is beyond what can be encoded.
std::optional<codec::Size> normalise_display_request(codec::Size requested);

/// What the controller is told of its hint, with the size that the picture has.
protocol::AckResult answer_to_hint(const protocol::HintBody& hint, codec::Size applied);

/// Whether the picture keeps the display's own size, whatever size the controller asks for.
bool capture_native_enabled();

/// Gives the controller half a second to say what display it has, and settles the size of the first pictures.
/// The error ends the session.
std::expected<codec::Size, std::string> negotiate_first_size(
    AdmittedSession& session, const std::optional<PrimaryDisplayGeometry>& display);

}  // namespace quillomar::host
