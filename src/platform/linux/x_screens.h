#pragma once

#include <optional>
#include <string_view>

#include "platform/linux/x_connection.h"
#include "platform/screens.h"

namespace quillomar::platform {

/// Returns a number for the display's name, because X has no stable numbers. It stays the same when the
/// server restarts.
std::uint32_t x_display_number(std::string_view name);

/// Returns the active monitors. If there are none, returns the whole screen, which programs still use. This
/// can also happen for a moment while a monitor changes its mode.
std::vector<Display> x_displays(const XConnection& connection);
/// Returns the display's output. If it has several, such as a monitor that consists of two halves, returns
/// the first one.
std::optional<XID> x_output_of(const XConnection& connection, std::uint32_t display);

/// Returns false on a Wayland desktop. Its X server only contains the windows of X programs, and captures are
/// black.
bool x_has_desktop(const XConnection& connection);

class XScreens : public Screens {
 public:
    bool permitted() override;
    std::expected<std::vector<Display>, CaptureError> displays() override;
    std::expected<std::unique_ptr<ScreenCapture>, CaptureError> capture(std::uint32_t display,
                                                                        const Settings& settings) override;
};

}  // namespace quillomar::platform
