#pragma once

#include <cstdint>
#include <vector>

namespace quillomar::platform {

/// What is known of a connected display itself. What nobody knows is 0.
struct DisplayHardware {
    std::uint32_t number = 0;  ///< as in Screens::displays(), while it shows something
    double width_mm = 0;
    double height_mm = 0;
    std::uint32_t pixel_width = 0;
    std::uint32_t pixel_height = 0;
    std::uint32_t vendor = 0;
    std::uint32_t model = 0;
    std::uint32_t serial = 0;
    std::uint32_t modes = 0;  ///< how many it can take
    bool builtin = false;
    bool active = false;  ///< part of the desktop
    bool asleep = false;
    bool main = false;
};

/// None without a desktop.
std::vector<DisplayHardware> display_hardware();

}  // namespace quillomar::platform
