#include <gtest/gtest.h>

#include "platform/desktop.h"
#include "platform/display_hardware.h"
#include "platform/testing/gnome_desktop.h"

namespace quillomar::platform {
namespace {

TEST(DisplayHardware, IsThatOfGnomeInsteadOfItsXServer) {
    const testing::GnomeDesktop gnome("800x600");
    const std::vector<DisplayHardware> displays = display_hardware();
    ASSERT_EQ(displays.size(), 1);
    EXPECT_EQ(displays[0].number, own_desktop().screens->displays().value().at(0).number);
    EXPECT_EQ(std::pair(displays[0].pixel_width, displays[0].pixel_height), std::pair(800u, 600u));
    EXPECT_TRUE(displays[0].active && displays[0].main && !displays[0].asleep);
}

}  // namespace
}  // namespace quillomar::platform
