#pragma once

#include <cstdint>
#include <vector>

namespace quillomar::platform {

/// Describes a connected display. Values that are unknown are 0.
struct DisplayHardware {
    std::uint32_t number = 0;  ///< as in Screens::displays(), if the display is active
    double width_mm = 0;
    double height_mm = 0;
    std::uint32_t pixel_width = 0;
    std::uint32_t pixel_height = 0;
    std::uint32_t vendor = 0;
    std::uint32_t model = 0;
    std::uint32_t serial = 0;
    std::uint32_t modes = 0;  ///< number of supported modes
    bool builtin = false;
    bool active = false;  ///< true if the display shows a part of the desktop
    bool asleep = false;
    bool main = false;
};

/// Returns an empty list if there is no desktop, or if it can't be captured.
std::vector<DisplayHardware> display_hardware();

}  // namespace quillomar::platform
