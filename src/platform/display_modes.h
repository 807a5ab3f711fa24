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
    std::uint32_t refresh_hz = 0;  ///< rounded; 0 if the display has no refresh rate
    DEBUG_FIELDS(DisplayMode, width, height, pixel_width, pixel_height, refresh_hz)
};

/// Switches displays to other modes. Displays are identified by their numbers in Screens::displays(). A
/// display that no longer exists has no modes.
class DisplayModes {
 public:
    virtual ~DisplayModes() = default;
    virtual std::optional<DisplayMode> current(std::uint32_t display) = 0;
    virtual std::vector<DisplayMode> available(std::uint32_t display) = 0;
    /// Switches the display until the user logs out. Returns false if that fails.
    virtual bool set(std::uint32_t display, const DisplayMode& mode) = 0;
};

}  // namespace quillomar::platform
