#pragma once

#include "platform/display_modes.h"

namespace quillomar::platform {

class XDisplayModes : public DisplayModes {
 public:
    std::optional<DisplayMode> current(std::uint32_t display) override;
    std::vector<DisplayMode> available(std::uint32_t display) override;
    /// Other displays keep their places, even if a larger mode overlaps them. Otherwise, they wouldn't always
    /// return to the same place when the old mode is restored.
    bool set(std::uint32_t display, const DisplayMode& mode) override;
};

}  // namespace quillomar::platform
