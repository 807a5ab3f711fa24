#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/debug_form.h"

namespace quillomar::platform {

struct DisplayMode {
    std::uint32_t width = 0;  ///< in points
    std::uint32_t height = 0;
    std::uint32_t pixel_width = 0;
    std::uint32_t pixel_height = 0;
    std::uint32_t refresh_hz = 0;  ///< to the nearest whole number; 0 where there is no such thing
    DEBUG_FIELDS(DisplayMode, width, height, pixel_width, pixel_height, refresh_hz)
};

/// What the displays can be switched to. They are named by the numbers of Screens::displays(); a display that
/// is gone has no modes.
class DisplayModes {
 public:
    virtual ~DisplayModes() = default;
    virtual std::optional<DisplayMode> current(std::uint32_t display) = 0;
    virtual std::vector<DisplayMode> available(std::uint32_t display) = 0;
    /// Until the person logs out. False when the display stays as it was.
    virtual bool set(std::uint32_t display, const DisplayMode& mode) = 0;
};

}  // namespace quillomar::platform
