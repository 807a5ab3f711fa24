#include "platform/linux/x_screens.h"

#include <X11/extensions/Xrandr.h>

#include <algorithm>
#include <string_view>

#include "base/crc32c.h"
#include "base/result.h"
#include "platform/linux/x_capture.h"

namespace quillomar::platform {
namespace {

/// X knows monitors by name only. The number stays the same when the server starts again.
std::uint32_t number_of(const XConnection& connection, const XRRMonitorInfo& monitor) {
    char* name = XGetAtomName(connection.get(), monitor.name);
    if (!name) return 0;
    const std::string_view text(name);
    const std::uint32_t number =
        base::crc32c({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
    XFree(name);
    return number;
}

}  // namespace

std::vector<Display> x_displays(const XConnection& connection) {
    int count = 0;
    XRRMonitorInfo* monitors = XRRGetMonitors(connection.get(), connection.root(), True, &count);
    if (!monitors) return {};
    std::stable_partition(monitors, monitors + count, [](const auto& monitor) { return monitor.primary; });

    std::vector<Display> displays;
    for (const XRRMonitorInfo& monitor : std::span(monitors, static_cast<std::size_t>(count))) {
        const auto width = static_cast<std::uint32_t>(monitor.width);
        const auto height = static_cast<std::uint32_t>(monitor.height);
        displays.push_back({.number = number_of(connection, monitor),
                            .x = monitor.x,
                            .y = monitor.y,
                            .width = width,
                            .height = height,
                            .pixel_width = width,
                            .pixel_height = height});
    }
    XRRFreeMonitors(monitors);
    return displays;
}

std::expected<std::vector<Display>, CaptureError> XScreens::displays() {
    TRY(const XConnection connection, XConnection::open());
    return x_displays(connection);
}

std::expected<std::unique_ptr<ScreenCapture>, CaptureError> XScreens::capture(
    std::uint32_t display, const Settings& settings, std::shared_ptr<FrameQueue> frames) {
    return XCapture::start(display, settings, std::move(frames));
}

}  // namespace quillomar::platform
