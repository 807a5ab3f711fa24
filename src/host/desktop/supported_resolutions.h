#pragma once

#include <span>

#include "host/desktop/display_modes.h"

namespace quillomar::host {

/// Returns true if the display has more pixels than points.
constexpr bool is_hidpi(const platform::DisplayMode& mode) {
    return mode.width < mode.pixel_width || mode.height < mode.pixel_height;
}

/// Returns the message that tells a controller which modes a display supports. If there are too many for one
/// frame, it contains those that users are most likely to choose. It contains no modes if none can be
/// encoded.
protocol::SupportedResolutionsBody supported_resolutions(std::span<const platform::DisplayMode> modes,
                                                         const platform::DisplayMode& current,
                                                         const OriginalDisplayModeBackup& original,
                                                         std::uint8_t display_index, std::uint16_t request);

}  // namespace quillomar::host
