#include <gtest/gtest.h>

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

}  // namespace
}  // namespace quillomar::platform
