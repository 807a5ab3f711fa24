#include "platform/screen_lock.h"

#include <gtest/gtest.h>

#include <fstream>

#include "platform/testing/message_bus.h"

namespace quillomar::platform {
namespace {

using testing::BusProgram;
using testing::LoginManager;
using testing::MessageBus;

TEST(ScreenLock, IsReportedByTheLoginManagerOrTheDesktop) {
    MessageBus bus;
    EXPECT_EQ(screen_locked(), std::nullopt);
    for (const bool locked : {false, true}) {
        const BusProgram locker({"org.gnome.ScreenSaver"}, [=](sd_bus_message* call) {
            return sd_bus_reply_method_return(call, "b", int{locked});
        });
        EXPECT_EQ(screen_locked(), locked);
        const LoginManager login_manager(false);
        EXPECT_EQ(screen_locked(), locked) << "not every desktop reports its lock to the login manager";
    }
    const LoginManager login_manager(true);
    EXPECT_EQ(screen_locked(), true);
}

TEST(ScreenLock, TellsLightLockerFromOtherLockers) {
    MessageBus bus;
    EXPECT_FALSE(locks_with_login_screen());
    const BusProgram locker({"org.freedesktop.ScreenSaver"},
                            [](sd_bus_message* call) { return sd_bus_reply_method_return(call, ""); });
    EXPECT_FALSE(locks_with_login_screen());
    const auto name_process = [](std::string_view name) { std::ofstream("/proc/self/comm") << name; };
    name_process("light-locker");
    EXPECT_TRUE(locks_with_login_screen());
    name_process("platform_test");
}

}  // namespace
}  // namespace quillomar::platform
