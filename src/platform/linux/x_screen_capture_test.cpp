#include <gtest/gtest.h>

#include <deque>
#include <random>
#include <thread>

#include "base/testing/eventually.h"
#include "platform/linux/x_connection.h"
#include "platform/linux/x_display_modes.h"
#include "platform/linux/x_screens.h"
#include "platform/testing/display_mode.h"
#include "platform/testing/test_window.h"
#include "platform/testing/virtual_display.h"

namespace quillomar::platform {
namespace {

using testing::TestWindow;
using testing::VirtualDisplay;

struct CapturedDisplay {
    std::unique_ptr<ScreenCapture> capture;

    explicit CapturedDisplay(bool include_cursor = false) {
        XScreens screens;
        const Display display = screens.displays().value().at(0);
        capture =
            screens.capture(display.number, {.frame_rate = 60, .include_cursor = include_cursor}).value();
    }
    CapturedFrame next() const {
        return capture->next_frame(base::monotonic_now() + testing::kTimeout).value().value();
    }
};

/// Returns the pixel as 0xAARRGGBB.
std::uint32_t pixel(const CapturedFrame& frame, std::size_t x, std::size_t y) {
    const std::uint8_t* bgra = &frame.pixels->at(4 * (y * frame.width + x));
    return static_cast<std::uint32_t>(bgra[3]) << 24 | bgra[2] << 16 | bgra[1] << 8 | bgra[0];
}

TEST(XScreenCapture, CapturesTheScreenAndThenOnlyChanges) {
    VirtualDisplay server;
    TestWindow window(640, 480);
    window.fill(0, 0, 640, 480, 0x102030);
    window.fill(100, 50, 10, 10, 0xFF8001);
    CapturedDisplay captured;

    const CapturedFrame first = captured.next();
    EXPECT_EQ(std::pair(first.width, first.height), std::pair(640u, 480u));
    EXPECT_FALSE(first.dirty_rects);
    EXPECT_EQ(pixel(first, 99, 50), 0xFF102030u);
    EXPECT_EQ(pixel(first, 100, 50), 0xFFFF8001u);
    EXPECT_EQ(pixel(first, 109, 59), 0xFFFF8001u);
    EXPECT_EQ(pixel(first, 110, 59), 0xFF102030u);
    EXPECT_FALSE(captured.capture->next_frame(base::monotonic_now() + 100ms).value())
        << "nothing has changed";

    window.fill(200, 300, 20, 5, 0x00FF00);
    const CapturedFrame second = captured.next();
    EXPECT_EQ(base::debug(second.dirty_rects), "Some([DirtyRect { x: 200, y: 300, width: 20, height: 5 }])");
    EXPECT_EQ(pixel(second, 219, 304), 0xFF00FF00u);
    EXPECT_EQ(pixel(second, 100, 50), 0xFFFF8001u) << "the rest stays";
    EXPECT_EQ(pixel(first, 219, 304), 0xFF102030u) << "an earlier frame never changes";
}

TEST(XScreenCapture, DuplicatesTheLastRowAndColumnOfOddSizes) {
    VirtualDisplay server("641x481x24");
    TestWindow window(641, 481);
    window.fill(0, 0, 641, 481, 0x102030);
    window.fill(640, 100, 1, 1, 0xFF0000);
    window.fill(100, 480, 1, 1, 0x00FF00);
    CapturedDisplay captured;
    const CapturedFrame first = captured.next();
    ASSERT_EQ(std::pair(first.width, first.height), std::pair(642u, 482u));
    EXPECT_EQ(pixel(first, 639, 100), 0xFF102030u);
    EXPECT_EQ(pixel(first, 640, 100), 0xFFFF0000u);
    EXPECT_EQ(pixel(first, 641, 100), 0xFFFF0000u);
    EXPECT_EQ(pixel(first, 100, 480), 0xFF00FF00u);
    EXPECT_EQ(pixel(first, 100, 481), 0xFF00FF00u);

    window.fill(640, 480, 1, 1, 0x0000FF);
    const CapturedFrame second = captured.next();
    EXPECT_EQ(base::debug(second.dirty_rects), "Some([DirtyRect { x: 640, y: 480, width: 2, height: 2 }])");
    for (const auto& [x, y] : {std::pair(640, 480), {641, 480}, {640, 481}, {641, 481}})
        EXPECT_EQ(pixel(second, x, y), 0xFF0000FFu);
}

TEST(XScreenCapture, ManySmallChangesAddUpToTheWholeImage) {
    VirtualDisplay server;
    TestWindow window(640, 480);
    window.fill(0, 0, 640, 480, 0x102030);
    Bytes expected(std::size_t{4} * 640 * 480);
    const auto draw = [&](unsigned x, unsigned y, unsigned width, unsigned height, std::uint32_t colour) {
        window.fill(static_cast<int>(x), static_cast<int>(y), width, height, colour);
        for (std::size_t row = y; row < y + height; ++row) {
            for (std::size_t i = 4 * (640 * row + x); i < 4 * (640 * row + x + width); ++i)
                expected[i] = static_cast<std::uint8_t>((0xFF000000 | colour) >> i % 4 * 8);
        }
    };
    draw(0, 0, 640, 480, 0x102030);
    CapturedDisplay captured;
    std::mt19937 random(3);
    std::deque<CapturedFrame> held;  // sometimes more frames than the capture keeps copies
    for (int i = 0; i < 60; ++i) {
        for (int parts = 0; parts <= i % 3; ++parts)
            draw(random() % 500, random() % 400, 1 + random() % 140, 1 + random() % 80, random() & 0xFFFFFF);
        do {
            held.push_back(captured.next());
        } while (*held.back().pixels != expected);
        while (held.size() > random() % 7) held.pop_front();
    }
}

TEST(XScreenCapture, DirtyRectsCoverEveryChange) {
    VirtualDisplay server;
    CapturedDisplay captured;
    std::jthread painter([](const std::stop_token& stop) {
        TestWindow window(640, 480);
        std::mt19937 random(5);
        while (!stop.stop_requested()) {
            window.fill(static_cast<int>(random() % 600), static_cast<int>(random() % 440), 1 + random() % 40,
                        1 + random() % 40, random() & 0xFFFFFF);
        }
    });
    CapturedFrame seen = captured.next();
    Bytes followed = *seen.pixels;
    for (int i = 0; i < 60; ++i) {
        CapturedFrame frame = captured.next();
        const auto* changes = frame.changes_since(seen.pixels.get());
        if (!changes) followed = *frame.pixels;
        for (const DirtyRect& part : changes ? *changes : std::vector<DirtyRect>()) {
            for (std::size_t row = part.y; row < part.y + part.height; ++row) {
                const std::size_t begin = 4 * (640 * row + part.x);
                std::copy_n(&frame.pixels->at(begin), 4 * part.width, &followed[begin]);
            }
        }
        ASSERT_EQ(followed, *frame.pixels) << "frame " << i;
        seen = std::move(frame);
    }
}

TEST(XScreenCapture, SlowReaderMissesNoChange) {
    VirtualDisplay server;
    TestWindow window(640, 480);
    const CapturedDisplay captured;
    captured.next();
    for (unsigned long colour = 1; colour <= 6; ++colour) {
        window.fill(static_cast<int>(colour), 0, 1, 1, colour);
    }
    CapturedFrame last = captured.next();
    while (pixel(last, 6, 0) != 0xFF000006) last = captured.next();
    for (std::uint32_t colour = 1; colour <= 6; ++colour) {
        EXPECT_EQ(pixel(last, colour, 0), 0xFF000000 | colour);
    }
}

TEST(XScreenCapture, SupportsOtherColourDepths) {
    VirtualDisplay server("640x480x16");
    TestWindow window(640, 480);
    window.fill(0, 0, 640, 480, 0xFF0000);
    window.fill(10, 10, 1, 1, 0xFFFFFF);
    window.fill(11, 10, 1, 1, 0x0000FF);
    const CapturedFrame frame = CapturedDisplay().next();
    EXPECT_EQ(pixel(frame, 9, 10), 0xFFFF0000u);
    EXPECT_EQ(pixel(frame, 10, 10), 0xFFFFFFFFu);
    EXPECT_EQ(pixel(frame, 11, 10), 0xFF0000FFu);
}

TEST(XScreenCapture, DrawsThePointerOnRequest) {
    VirtualDisplay server;
    TestWindow window(640, 480);
    window.fill(0, 0, 640, 480, 0x808080);
    // The cursor is a black cross with a white edge, 16 pixels wide.
    XDefineCursor(window.display(), window.window(), XCreateFontCursor(window.display(), 30));
    const auto drawn_at = [](const CapturedFrame& frame, std::size_t x, std::size_t y) {
        for (std::size_t row = y - 8; row < y + 8; ++row) {
            for (std::size_t column = x - 8; column < x + 8; ++column) {
                if (pixel(frame, column, row) != 0xFF808080) return true;
            }
        }
        return false;
    };
    const auto point_at = [&](int x, int y) {
        XWarpPointer(window.display(), 0, DefaultRootWindow(window.display()), 0, 0, 0, 0, x, y);
        XSync(window.display(), False);
    };
    point_at(100, 100);
    EXPECT_FALSE(drawn_at(CapturedDisplay(false).next(), 100, 100));
    CapturedDisplay captured(true);
    EXPECT_TRUE(drawn_at(captured.next(), 100, 100));
    point_at(638, 300);
    const CapturedFrame moved = captured.next();
    EXPECT_FALSE(drawn_at(moved, 100, 100));
    EXPECT_TRUE(drawn_at(moved, 631, 300));
}

TEST(XScreenCapture, FollowsTheDisplaysSize) {
    VirtualDisplay server("1024x768x24");
    TestWindow window(1024, 768);
    CapturedDisplay captured;
    captured.next();
    testing::add_display_mode(640, 480);
    ASSERT_TRUE(XDisplayModes().set(XScreens().displays()->front().number,
                                    {.width = 640, .height = 480, .pixel_width = 640, .pixel_height = 480}));
    CapturedFrame frame = captured.next();
    while (frame.width == 1024) frame = captured.next();
    EXPECT_EQ(std::pair(frame.width, frame.height), std::pair(640u, 480u));
    window.fill(600, 400, 10, 10, 0x123456);
    // The server may redraw the old content first.
    while (pixel(frame, 609, 409) != 0xFF123456u) frame = captured.next();
}

TEST(XScreenCapture, SurvivesRepeatedModeSwitchesWhileTheScreenChanges) {
    VirtualDisplay server("1024x768x24");
    testing::add_display_mode(640, 480);
    const std::uint32_t display = XScreens().displays()->front().number;
    CapturedDisplay captured;
    TestWindow window(1024, 768);
    const std::jthread text([&](const std::stop_token& stop) {
        for (unsigned long line = 0; !stop.stop_requested(); ++line)
            window.fill(0, static_cast<int>(16 * (line % 48)), 1024, 16, line * 0x10305);
    });
    const auto modes = XDisplayModes().available(display);
    std::atomic<std::size_t> switches = 0;
    const std::jthread person([&] {
        for (; switches < 60; ++switches) EXPECT_TRUE(XDisplayModes().set(display, modes[switches % 2]));
    });
    while (switches < 60) {
        captured.next();
        EXPECT_TRUE(XConnection::open()) << "simulates other connections of the session";
    }
}

TEST(XScreenCapture, SurvivesADisplayThatIsBrieflyOff) {
    VirtualDisplay server("1024x768x24");
    TestWindow window(1024, 768);
    CapturedDisplay captured;
    captured.next();
    std::this_thread::sleep_for(2100ms);  // longer than the time after which a display counts as disconnected
    testing::blink_display();
    window.fill(600, 400, 10, 10, 0x123456);
    while (pixel(captured.next(), 609, 409) != 0xFF123456u) {
    }
}

TEST(XScreenCapture, EndsWhenTheServerEnds) {
    VirtualDisplay server;
    CapturedDisplay captured;
    captured.next();
    server.end();
    const auto frame = captured.capture->next_frame(base::monotonic_now() + testing::kTimeout);
    ASSERT_FALSE(frame);
    EXPECT_EQ(base::debug(frame.error()), "DeviceUnavailable { detail: \"the X server is gone\" }");
    EXPECT_FALSE(XScreens().permitted());
    EXPECT_FALSE(XScreens().displays());
}

}  // namespace
}  // namespace quillomar::platform
