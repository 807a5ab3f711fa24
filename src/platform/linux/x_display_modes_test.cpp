#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/display_hardware.h"
#include "platform/linux/x_display_modes.h"
#include "platform/linux/x_screens.h"
#include "platform/testing/display_mode.h"
#include "platform/testing/virtual_display.h"

namespace quillomar::platform {
namespace {

using testing::VirtualDisplay;

DisplayMode mode(std::uint32_t width, std::uint32_t height) {
    return {.width = width, .height = height, .pixel_width = width, .pixel_height = height};
}

TEST(XDisplayModes, SwitchesADisplayAndBack) {
    VirtualDisplay server("1600x1200x24");
    testing::add_display_mode(1024, 768);
    testing::add_display_mode(800, 600);
    XScreens screens;
    const auto displays = screens.displays();
    ASSERT_TRUE(displays && displays->size() == 1);
    const std::uint32_t display = displays->front().number;

    XDisplayModes modes;
    EXPECT_THAT(modes.available(display),
                ::testing::UnorderedElementsAre(mode(1600, 1200), mode(1024, 768), mode(800, 600)));
    for (const DisplayMode& next : {mode(800, 600), mode(1024, 768), mode(1600, 1200)}) {
        EXPECT_TRUE(modes.set(display, next));
        EXPECT_EQ(modes.current(display), next);
        EXPECT_EQ(screens.displays()->front().width, next.width);
        EXPECT_EQ(screens.displays()->front().number, display);
    }
    EXPECT_FALSE(modes.set(display, mode(640, 480))) << "no such mode";
    EXPECT_EQ(modes.current(display), mode(1600, 1200));

    const std::vector<DisplayHardware> hardware = display_hardware();
    ASSERT_EQ(hardware.size(), 1u);
    EXPECT_EQ(hardware[0].number, display);
    EXPECT_EQ(std::pair(hardware[0].pixel_width, hardware[0].modes), std::pair(1600u, 3u));
    EXPECT_TRUE(hardware[0].active && hardware[0].main && !hardware[0].builtin && !hardware[0].asleep);

    EXPECT_FALSE(modes.current(display + 1));
    EXPECT_THAT(modes.available(display + 1), ::testing::IsEmpty());
    server.end();
    EXPECT_FALSE(modes.current(display));
    EXPECT_THAT(display_hardware(), ::testing::IsEmpty());
    EXPECT_FALSE(modes.set(display, mode(800, 600)));
}

}  // namespace
}  // namespace quillomar::platform
