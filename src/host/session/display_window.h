#pragma once

#include <expected>
#include <optional>
#include <string>

#include "codec/size_fitting.h"
#include "host/session/session_handshake.h"
#include "host/video/display_size.h"
#include "host/video/video_pipeline.h"

namespace quillomar::host {

/// The first pictures as most controllers want them, for a start before this one has spoken.
RebuildTarget usual_first_target(const std::optional<PrimaryDisplayGeometry>& display);

/// Gives the controller half a second to say what display it has and what video it wants, and settles the
/// size of the first pictures. The error ends the session.
std::expected<codec::Size, std::string> negotiate_first_size(
    AdmittedSession& session, const std::optional<PrimaryDisplayGeometry>& display);

}  // namespace quillomar::host
