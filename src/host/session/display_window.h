#pragma once

#include <expected>
#include <optional>
#include <string>

#include "codec/size_fitting.h"
#include "host/session/session_handshake.h"
#include "host/video/display_size.h"
#include "host/video/video_pipeline.h"

namespace quillomar::host {

/// Returns the video that most controllers request, to start encoding before this controller's request has
/// arrived.
RebuildTarget default_first_target(const std::optional<PrimaryDisplayGeometry>& display);

/// Returns the size of the first video frames. Blocks for up to half a second until the controller has sent
/// its display and video options. If there is no desktop, for example right after a logout, also blocks for
/// up to seven seconds until there is one, and stores its display in `display`. An error ends the session.
std::expected<codec::Size, std::string> negotiate_first_size(AdmittedSession& session,
                                                             PlatformBackend& backend,
                                                             std::optional<PrimaryDisplayGeometry>& display);

}  // namespace quillomar::host
