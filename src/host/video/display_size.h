#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "codec/size_fitting.h"
#include "host/desktop/platform_backend.h"
#include "protocol/control/display_negotiation.h"

/// Determines the size of a session's video, based on the host's display and the controller's requests.
namespace quillomar::host {

/// Returns the primary display, or the first one if none is primary. Returns nullptr if there are no
/// displays.
const DisplayInfo* primary_display(const std::vector<DisplayInfo>& displays);

struct PrimaryDisplayGeometry {
    DisplayId id;
    codec::Size encode;  ///< size in pixels, adjusted so that it can be encoded
    /// Position and size on the desktop in points, as used for the controller's pointer.
    protocol::DisplayRect area;
    bool operator==(const PrimaryDisplayGeometry&) const = default;
};
std::optional<PrimaryDisplayGeometry> primary_display_geometry(PlatformBackend& backend);

/// Returns the maximum long side of a session's first video frames: QUILLOMAR_VIDEO_INITIAL_MAX_LONG_EDGE, or
/// 2560.
std::uint32_t initial_max_long_edge();

/// Returns true if the video has the display's own size, regardless of the size that the controller requests.
/// QUILLOMAR_CAPTURE_NATIVE=0 disables this.
bool capture_native_enabled();

/// Adjusts a size that a controller has requested so that it can be encoded. Returns std::nullopt if it is
/// too large.
std::optional<codec::Size> normalize_display_request(codec::Size requested);

/// Returns the answer to a controller's hint. `applied` is the size of the video.
protocol::AckResult answer_to_hint(const protocol::HintBody& hint, codec::Size applied);

}  // namespace quillomar::host
