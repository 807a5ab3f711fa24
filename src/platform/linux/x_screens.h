#pragma once

#include <optional>
#include <string_view>

#include "platform/linux/x_connection.h"
#include "platform/screens.h"

namespace quillomar::platform {

/// X knows displays by name only. The number stays the same when the server starts again.
std::uint32_t x_display_number(std::string_view name);

/// The displays as the server has them now; a server may have none for a moment.
std::vector<Display> x_displays(const XConnection& connection);
/// The connector of a display; with several, as on a monitor made of two halves, the first.
std::optional<XID> x_output_of(const XConnection& connection, std::uint32_t display);

/// False on a Wayland desktop: its X server knows nothing but the windows of old programs, and shows black.
bool x_has_desktop(const XConnection& connection);

class XScreens : public Screens {
 public:
    bool permitted() override;
    std::expected<std::vector<Display>, CaptureError> displays() override;
    std::expected<std::unique_ptr<ScreenCapture>, CaptureError> capture(std::uint32_t display,
                                                                        const Settings& settings) override;
};

}  // namespace quillomar::platform
