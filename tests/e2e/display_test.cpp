#include "fixture.h"
#include "platform/linux/x_display_modes.h"
#include "platform/linux/x_screens.h"
#include "platform/testing/display_mode.h"

namespace quillomar::e2e {
namespace {

class DisplayModeTest : public HostTest {
 protected:
    DisplayModeTest() { testing::add_display_mode(320, 240); }

    static std::uint32_t display_width() { return platform::XScreens().displays()->front().width; }
    /// Whether the display gets this width within five seconds.
    static bool becomes(std::uint32_t width) {
        for (const Instant end = base::monotonic_now() + 5s; base::monotonic_now() < end; ::usleep(5000)) {
            if (display_width() == width) return true;
        }
        return false;
    }
    void restart_host() {
        host.emplace(std::vector<std::string>{HOST_PROGRAM, "run", "127.0.0.1:0", "--real"});
        EXPECT_TRUE(host->line_with("listening="));
    }
    bool remembered() const { return std::filesystem::exists(home_ / ".quillomar/display_modes.json"); }
};

TEST_F(DisplayModeTest, LastsAsLongAsTheSession) {
    RemoteControl controller(host_id, address, key(1));
    ASSERT_EQ(controller.does("display 320 240"), "ok");
    EXPECT_EQ(display_width(), 320u);
    controller.finish();
    EXPECT_TRUE(becomes(kWidth));
    EXPECT_FALSE(remembered());
}

TEST_F(DisplayModeTest, IsPutBackAfterACrash) {
    RemoteControl controller(host_id, address, key(1));
    ASSERT_EQ(controller.does("display 320 240"), "ok");
    host->kill();
    EXPECT_EQ(display_width(), 320u);
    EXPECT_TRUE(remembered());
    restart_host();
    EXPECT_EQ(display_width(), kWidth);
    EXPECT_FALSE(remembered());
}

TEST_F(DisplayModeTest, IsForgottenWhenTheDisplayHasStartedAnew) {
    RemoteControl controller(host_id, address, key(1));
    ASSERT_EQ(controller.does("display 320 240"), "ok");
    host->kill();
    const std::uint32_t display = platform::XScreens().displays()->front().number;
    ASSERT_TRUE(platform::XDisplayModes().set(
        display, {.width = kWidth, .height = kHeight, .pixel_width = kWidth, .pixel_height = kHeight}));
    restart_host();
    EXPECT_EQ(display_width(), kWidth);
    EXPECT_FALSE(remembered());
}

}  // namespace
}  // namespace quillomar::e2e
