#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "codec/size_fitting.h"
#include "host/desktop/platform_backend.h"
#include "protocol/control/display_negotiation.h"

/// How large a session's picture is: what the host's display allows, and what the controller asks for.
namespace quillomar::host {

/// The primary display, or the first one where none is marked.
const DisplayInfo* primary_display(const std::vector<DisplayInfo>& displays);

struct PrimaryDisplayGeometry {
    DisplayId id;
    codec::Size encode;          ///< in pixels, within what can be encoded
    protocol::DisplayRect area;  ///< of the whole desktop, in points: there the controller aims its pointer
    bool operator==(const PrimaryDisplayGeometry&) const = default;
};
std::optional<PrimaryDisplayGeometry> primary_display_geometry(PlatformBackend& backend);

/// The longest side of a session's first pictures: QUILLOMAR_VIDEO_INITIAL_MAX_LONG_EDGE, or 2560.
std::uint32_t initial_max_long_edge();

/// Whether the picture keeps the display's own size, whatever size the controller asks for.
bool capture_native_enabled();

/// A size that a controller asks for, made encodable; nothing when it is beyond what can be encoded.
std::optional<codec::Size> normalise_display_request(codec::Size requested);

/// What the controller is told of its hint, with the size that the picture has.
protocol::AckResult answer_to_hint(const protocol::HintBody& hint, codec::Size applied);

}  // namespace quillomar::host
