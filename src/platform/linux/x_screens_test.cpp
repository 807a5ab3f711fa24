#include <gtest/gtest.h>

#include "base/testing/eventually.h"
#include "platform/linux/x_input_poster.h"
#include "platform/linux/x_screens.h"
#include "platform/linux/xrandr.h"
#include "platform/testing/virtual_display.h"

namespace quillomar::platform {
namespace {

TEST(XScreens, CaptureAndInputAreNotPermittedOnWayland) {
    const testing::VirtualDisplay server;
    EXPECT_TRUE(XScreens().permitted());
    EXPECT_TRUE(XInputPoster().permitted());
    const auto connection = XConnection::open().value();
    const std::unique_ptr<XRRMonitorInfo, XrandrDeleter> monitor(XRRAllocateMonitor(connection.get(), 0));
    monitor->name = XInternAtom(connection.get(), "XWAYLAND0", False);
    monitor->width = monitor->height = 100;
    XRRSetMonitor(connection.get(), connection.root(), monitor.get());
    XSync(connection.get(), False);
    EXPECT_FALSE(XScreens().permitted());
    EXPECT_FALSE(XInputPoster().permitted());
}

TEST(XScreens, WithoutAMonitorTheWholeScreenIsShown) {
    const testing::VirtualDisplay server;
    const auto connection = XConnection::open().value();
    const Xrandr<XRRScreenResources> screen(XRRGetScreenResources(connection.get(), connection.root()));
    XRRSetCrtcConfig(connection.get(), screen.get(), screen->crtcs[0], CurrentTime, 0, 0, None, RR_Rotate_0,
                     nullptr, 0);
    XSync(connection.get(), False);

    const auto displays = XScreens().displays().value();
    ASSERT_EQ(displays.size(), 1u);
    EXPECT_EQ(std::pair(displays[0].pixel_width, displays[0].pixel_height), std::pair(640u, 480u));
    const auto capture = XScreens().capture(displays[0].number, {.frame_rate = 60, .include_cursor = false});
    ASSERT_TRUE(capture);
    EXPECT_TRUE((*capture)->next_frame(base::monotonic_now() + testing::kTimeout).value());
}

}  // namespace
}  // namespace quillomar::platform
