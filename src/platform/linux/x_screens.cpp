#include "platform/linux/x_screens.h"

#include <algorithm>
#include <span>
#include <string>

#include "base/crc32c.h"
#include "base/result.h"
#include "platform/linux/x_screen_capture.h"
#include "platform/linux/xrandr.h"

namespace quillomar::platform {
namespace {

std::string name_of(const XConnection& connection, const XRRMonitorInfo& monitor) {
    char* name = XGetAtomName(connection.get(), monitor.name);
    if (!name) return {};
    std::string copy(name);
    XFree(name);
    return copy;
}

std::uint32_t number_of(const XConnection& connection, const XRRMonitorInfo& monitor) {
    return x_display_number(name_of(connection, monitor));
}

/// Returns the whole screen of the X server as a single display. Returns std::nullopt if the connection is
/// lost, or if the screen is empty, as on Wayland desktops without a monitor.
std::optional<Display> whole_screen(const XConnection& connection) {
    Window root = 0;
    int x = 0, y = 0;
    unsigned width = 0, height = 0, border = 0, depth = 0;
    XGetGeometry(connection.get(), connection.root(), &root, &x, &y, &width, &height, &border, &depth);
    if (width == 0 || height == 0) return std::nullopt;
    return Display{.number = x_display_number("screen"),
                   .width = width,
                   .height = height,
                   .pixel_width = width,
                   .pixel_height = height};
}

/// The list of active monitors.
class Monitors {
 public:
    explicit Monitors(const XConnection& connection) {
        int count = 0;
        monitors_.reset(XRRGetMonitors(connection.get(), connection.root(), True, &count));
        count_ = monitors_ ? static_cast<std::size_t>(count) : 0;
    }
    std::span<XRRMonitorInfo> all() const { return {monitors_.get(), count_}; }

 private:
    Xrandr<XRRMonitorInfo> monitors_;
    std::size_t count_ = 0;
};

}  // namespace

std::uint32_t x_display_number(std::string_view name) { return base::crc32c(bytes_of(name)); }

std::vector<Display> x_displays(const XConnection& connection) {
    const Monitors monitors(connection);
    std::ranges::stable_partition(monitors.all(), [](const auto& monitor) { return monitor.primary; });

    std::vector<Display> displays;
    for (const XRRMonitorInfo& monitor : monitors.all()) {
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
    // Programs also run without a monitor.
    if (displays.empty()) {
        if (const auto screen = whole_screen(connection)) displays.push_back(*screen);
    }
    return displays;
}

std::optional<XID> x_output_of(const XConnection& connection, std::uint32_t display) {
    const Monitors monitors(connection);
    for (const XRRMonitorInfo& monitor : monitors.all()) {
        if (number_of(connection, monitor) == display && monitor.noutput > 0) return monitor.outputs[0];
    }
    return std::nullopt;
}

/// Newer Wayland servers have an X extension with this name; older ones use it in the names of their
/// monitors.
bool x_has_desktop(const XConnection& connection) {
    constexpr const char* kWayland = "XWAYLAND";
    int opcode = 0, events = 0, errors = 0;
    if (XQueryExtension(connection.get(), kWayland, &opcode, &events, &errors)) return false;
    const Monitors monitors(connection);
    return std::ranges::none_of(monitors.all(), [&](const XRRMonitorInfo& monitor) {
        return name_of(connection, monitor).starts_with(kWayland);
    });
}

bool XScreens::permitted() {
    const auto connection = XConnection::open();
    return connection && x_has_desktop(*connection);
}

std::expected<std::vector<Display>, CaptureError> XScreens::displays() {
    TRY(const XConnection connection, XConnection::open());
    return x_displays(connection);
}

std::expected<std::unique_ptr<ScreenCapture>, CaptureError> XScreens::capture(std::uint32_t display,
                                                                              const Settings& settings) {
    return XScreenCapture::start(display, settings);
}

}  // namespace quillomar::platform
