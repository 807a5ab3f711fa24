#include <gtest/gtest.h>

#include "platform/linux/x_pointer.h"
#include "platform/testing/test_window.h"
#include "platform/testing/virtual_display.h"

namespace quillomar::platform {
namespace {

using testing::TestWindow;
using testing::VirtualDisplay;

/// Sets a red pointer of 3 x 2 pixels. Its last pixel is transparent.
void set_red_pointer(const TestWindow& window, unsigned hotspot_x) {
    ::Display* display = window.display();
    const char colour_bits[] = {0b111, 0b111};
    const char shape_bits[] = {0b111, 0b011};
    const Pixmap colour = XCreateBitmapFromData(display, window.window(), colour_bits, 3, 2);
    const Pixmap shape = XCreateBitmapFromData(display, window.window(), shape_bits, 3, 2);
    XColor red{.pixel = 0, .red = 0xFFFF, .green = 0x2020, .blue = 0x1010, .flags = 0, .pad = 0};
    XDefineCursor(display, window.window(),
                  XCreatePixmapCursor(display, colour, shape, &red, &red, hotspot_x, 0));
    XSync(display, False);
}

TEST(XPointer, ReportsImageAndPosition) {
    VirtualDisplay server;
    TestWindow window(640, 480);
    set_red_pointer(window, 2);
    XWarpPointer(window.display(), 0, DefaultRootWindow(window.display()), 0, 0, 0, 0, 123, 45);
    XSync(window.display(), False);

    XPointer pointer;
    const auto place = pointer.position();
    ASSERT_TRUE(place);
    EXPECT_EQ(std::pair(place->x, place->y), std::pair(123.0, 45.0));

    const auto picture = pointer.picture();
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->width, 3);
    EXPECT_EQ(picture->height, 2);
    EXPECT_EQ(picture->hotspot_x, 2);
    Bytes expected;
    for (int i = 0; i < 5; ++i) expected.insert(expected.end(), {0xFF, 0x20, 0x10, 0xFF});
    expected.insert(expected.end(), {0, 0, 0, 0});
    EXPECT_EQ(picture->rgba, expected);

    EXPECT_EQ(pointer.picture(), picture) << "returns the same object while nothing changes";
    set_red_pointer(window, 1);
    EXPECT_EQ(pointer.picture()->hotspot_x, 1);

    server.end();
    EXPECT_FALSE(pointer.position());
    EXPECT_FALSE(pointer.picture());
}

}  // namespace
}  // namespace quillomar::platform
