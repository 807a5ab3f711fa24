#include "platform/keep_awake.h"

#include <gtest/gtest.h>

#include "base/guarded.h"
#include "base/testing/eventually.h"
#include "platform/testing/message_bus.h"
#include "platform/testing/screen_saver.h"
#include "platform/testing/virtual_display.h"

namespace quillomar::platform {
namespace {

using testing::BusProgram;
using testing::MessageBus;

TEST(KeepAwake, NeedsADisplay) {
    testing::VirtualDisplay server;
    EXPECT_TRUE(keep_displays_awake());
    server.end();
    EXPECT_FALSE(keep_displays_awake());
}

TEST(KeepAwake, WakesASleepingDisplay) {
    const testing::VirtualDisplay server;
    testing::ScreenSaver screen_saver;
    screen_saver.start();
    ASSERT_TRUE(screen_saver.runs());
    const auto awake = keep_displays_awake();
    EXPECT_FALSE(screen_saver.runs());
}

TEST(KeepAwake, InhibitsDesktopsWithSeparateIdleTimers) {
    MessageBus bus;
    testing::VirtualDisplay server;
    base::Guarded<int> inhibited;
    const auto inhibit = [&](sd_bus_message* call) {
        inhibited.change([](int& count) { ++count; });
        return sd_bus_reply_method_return(call, "u", 1u);
    };
    const auto reaches = [&](int count) {
        return inhibited.wait_until(base::monotonic_now() + testing::kTimeout,
                                    [=](int now) { return now >= count; });
    };
    const BusProgram early({"org.freedesktop.ScreenSaver"}, inhibit);
    const auto awake = keep_displays_awake();
    EXPECT_TRUE(reaches(1));
    const BusProgram late({"org.gnome.SessionManager"}, inhibit);
    EXPECT_TRUE(reaches(2));
    bus.end();
    bus.start();
    const BusProgram again({"org.gnome.SessionManager"}, inhibit);
    EXPECT_TRUE(reaches(3));
}

}  // namespace
}  // namespace quillomar::platform
