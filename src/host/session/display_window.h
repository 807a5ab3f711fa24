#pragma once

#include <expected>
#include <optional>
#include <string>

#include "codec/size_fitting.h"
#include "host/session/session_handshake.h"
#include "host/video/display_size.h"

namespace quillomar::host {

/// The size of the first pictures, unless the controller can't show them.
codec::Size usual_first_size(const std::optional<PrimaryDisplayGeometry>& display);

/// Gives the controller half a second to say what display it has, and settles the size of the first pictures.
/// The error ends the session.
std::expected<codec::Size, std::string> negotiate_first_size(
    AdmittedSession& session, const std::optional<PrimaryDisplayGeometry>& display);

}  // namespace quillomar::host
