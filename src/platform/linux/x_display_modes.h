#pragma once

#include "platform/display_modes.h"

namespace quillomar::platform {

class XDisplayModes : public DisplayModes {
 public:
    std::optional<DisplayMode> current(std::uint32_t display) override;
    std::vector<DisplayMode> available(std::uint32_t display) override;
    /// The displays to the right and below move along, so that none covers another.
    bool set(std::uint32_t display, const DisplayMode& mode) override;
};

}  // namespace quillomar::platform
