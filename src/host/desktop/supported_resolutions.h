#pragma once

#include <span>

#include "host/desktop/display_modes.h"

namespace quillomar::host {

/// Whether the display has more pixels than points.
constexpr bool is_hidpi(const platform::DisplayMode& mode) {
    return mode.width < mode.pixel_width || mode.height < mode.pixel_height;
}

/// What a controller is told of a display: of too many modes for one frame, those that people choose. No
/// modes when none can be put into the message.
protocol::SupportedResolutionsBody supported_resolutions(std::span<const platform::DisplayMode> modes,
                                                         const platform::DisplayMode& current,
                                                         const OriginalDisplayModeBackup& original,
                                                         std::uint8_t display_index, std::uint16_t request);

}  // namespace quillomar::host
