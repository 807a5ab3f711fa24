#include "platform/screen_lock.h"

#include <gtest/gtest.h>

#include "platform/testing/message_bus.h"

namespace quillomar::platform {
namespace {

using testing::BusProgram;
using testing::MessageBus;

TEST(ScreenLock, IsReportedByTheLoginManagerOrTheDesktop) {
    MessageBus bus;
    EXPECT_EQ(screen_locked(), std::nullopt);
    const auto says = [](bool locked, const char* type) {
        return [=](sd_bus_message* call) {
            return type == std::string("v") ? sd_bus_reply_method_return(call, "v", "b", int{locked})
                                            : sd_bus_reply_method_return(call, "b", int{locked});
        };
    };
    for (const bool locked : {false, true}) {
        const BusProgram locker({"org.gnome.ScreenSaver"}, says(locked, "b"));
        EXPECT_EQ(screen_locked(), locked);
        const BusProgram login_manager({"org.freedesktop.login1"}, says(false, "v"));
        EXPECT_EQ(screen_locked(), locked) << "not every desktop reports its lock to the login manager";
    }
    const BusProgram login_manager({"org.freedesktop.login1"}, says(true, "v"));
    EXPECT_EQ(screen_locked(), true);
}

}  // namespace
}  // namespace quillomar::platform
