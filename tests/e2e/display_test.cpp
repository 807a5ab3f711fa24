#include "fixture.h"
#include "platform/desktop.h"
#include "platform/testing/display_mode.h"

namespace quillomar::e2e {
namespace {

class DisplayTest : public HostTest {
 protected:
    DisplayTest() { testing::add_display_mode(320, 240); }

    static std::uint32_t screen_width() { return platform::own_desktop().screens->displays()->front().width; }
    static ::testing::AssertionResult as_before() {
        return testing::eventually("the display's own mode", [] { return screen_width() == kWidth; });
    }
    /// Like difference_from_screen(), but only compares the part of the screen that starts at this column.
    double difference_from_part(RemoteControl& controller, int left = 0) {
        const auto file = home_ / "picture.png";
        double min_difference = 255;
        for (const Instant end = base::monotonic_now() + testing::kTimeout;
             min_difference > kSharp && base::monotonic_now() < end;) {
            Picture picture;
            EXPECT_EQ(controller.execute("save " + file.string()), "ok");
            EXPECT_TRUE(read_png(file, picture));
            // A new connection, which doesn't remember the previous size.
            ::Display* const display = XOpenDisplay(nullptr);
            const Picture screen = screenshot_with_pointer(display);
            XCloseDisplay(display);
            Picture part{picture.width, screen.height, {}};
            for (std::uint32_t row = 0; row < screen.height; ++row) {
                const auto start = screen.bgra.begin() + 4 * (std::ptrdiff_t{row} * screen.width + left);
                part.bgra.insert(part.bgra.end(), start, start + 4 * std::ptrdiff_t{picture.width});
            }
            min_difference = std::min(min_difference, worst_difference(picture, part));
        }
        return min_difference;
    }
};

TEST_F(DisplayTest, ModeIsRestoredHoweverTheSessionEnds) {
    window->fill(50, 40, 100, 90, 0xE08020);
    XSync(window->display(), False);
    {
        RemoteControl controller(host_id, address, key(1));
        ASSERT_EQ(controller.connect_result, "ok");
        ASSERT_EQ(controller.execute("display 320 240"), "ok");
        EXPECT_EQ(screen_width(), 320u);
        ASSERT_EQ(controller.execute("move 100 100"), "ok");
        EXPECT_LE(difference_from_part(controller), kSharp);
        controller.finish();
    }
    EXPECT_TRUE(as_before()) << "the session has ended";
    {
        RemoteControl controller(host_id, address, key(1));
        ASSERT_EQ(controller.execute("display 320 240"), "ok");
        host->kill();
        EXPECT_EQ(screen_width(), 320u);
        host.emplace(std::vector<std::string>{HOST_PROGRAM, "run", "127.0.0.1:0", "--real"});
        EXPECT_TRUE(as_before()) << "the daemon is back after a crash";
    }
    address = value_after("listening=", host->line_with("listening=").value_or(""));
    RemoteControl controller(host_id, address, key(1));
    ASSERT_EQ(controller.execute("display 320 240"), "ok");
    ::kill(host->id(), SIGTERM);
    EXPECT_TRUE(as_before()) << "the daemon was stopped";
    EXPECT_EQ(controller.execute("wait 0.2"), "ok");  // less than the timeout for a silent host
    controller.finish();
    EXPECT_NE(controller.transcript().find("RemoteClosed(0)"), std::string::npos) << controller.transcript();
}

TEST_F(DisplayTest, ClicksHitTheirTargetForAnyMonitorPosition) {
    constexpr std::uint32_t kHalf = kWidth / 2;
    window->fill(50, 40, 100, 90, 0xE08020);
    window->fill(kHalf + 80, 140, 100, 90, 0x2080E0);
    testing::split_display(true);
    RemoteControl controller(host_id, address, key(1));
    ASSERT_EQ(controller.connect_result, "ok");
    for (const int left : {static_cast<int>(kHalf), 0}) {
        if (left == 0) testing::split_display(false);  // moves the monitor to the other side
        const Instant end = base::monotonic_now() + testing::kTimeout;
        do {
            ASSERT_EQ(controller.execute("move 60 70"), "ok");
            ASSERT_EQ(controller.execute("button 1"), "ok");
            ASSERT_EQ(controller.execute("button 0"), "ok");
            EXPECT_EQ(window->events(2), (std::vector<std::string>{"+1", "-1"}));
        } while (window->pointer_x() != left + 60 && base::monotonic_now() < end);
        EXPECT_EQ(std::pair(window->pointer_x(), window->pointer_y()), std::pair(left + 60, 70));
        EXPECT_LE(difference_from_part(controller, left), kSharp);
    }
}

}  // namespace
}  // namespace quillomar::e2e
