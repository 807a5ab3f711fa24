#pragma once

#include "platform/display_modes.h"

namespace quillomar::platform {

class XDisplayModes : public DisplayModes {
 public:
    std::optional<DisplayMode> current(std::uint32_t display) override;
    std::vector<DisplayMode> available(std::uint32_t display) override;
    /// Also moves the displays to the right and below, so that they don't overlap.
    bool set(std::uint32_t display, const DisplayMode& mode) override;
};

}  // namespace quillomar::platform
