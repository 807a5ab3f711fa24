#include <gtest/gtest.h>

#include "base/guarded.h"
#include "base/testing/eventually.h"
#include "platform/keep_awake.h"
#include "platform/notices.h"
#include "platform/screen_lock.h"
#include "platform/testing/message_bus.h"
#include "platform/testing/screen_saver.h"
#include "platform/testing/virtual_display.h"

namespace quillomar::platform {
namespace {

using testing::BusProgram;
using testing::MessageBus;

/// A fake notification service, which numbers the notifications from 1.
class NoticeCentre {
 public:
    struct Banner {
        std::uint32_t replaces;
        std::string title;
        std::string body;
        bool operator==(const Banner&) const = default;
    };
    std::vector<Banner> banners;  ///< safe to read after a notification has been posted

 private:
    std::uint32_t last_ = 0;
    BusProgram program_{{"org.freedesktop.Notifications"}, [this](sd_bus_message* call) {
                            if (!sd_bus_message_is_method_call(call, nullptr, "Notify")) {
                                return sd_bus_reply_method_return(call, "");
                            }
                            const char *program, *icon, *title, *body;
                            std::uint32_t replaces = 0;
                            sd_bus_message_read(call, "susss", &program, &replaces, &icon, &title, &body);
                            if (title == std::string("refuse")) {
                                return sd_bus_reply_method_errorf(call, SD_BUS_ERROR_LIMITS_EXCEEDED,
                                                                  "too many");
                            }
                            banners.push_back({replaces, title, body});
                            return sd_bus_reply_method_return(call, "u", replaces ? replaces : ++last_);
                        }};
};

TEST(Notices, NewBannerReplacesThePreviousOne) {
    MessageBus bus;
    EXPECT_EQ(post_notice("a", "b").error(), NoticeError(notice_error::NoNotificationCentre{}));
    for (int run = 0; run < 2; ++run) {
        NoticeCentre centre;
        EXPECT_TRUE(post_notice("正在被远程控制", "first"));
        EXPECT_TRUE(post_notice("second", ""));
        const std::vector<NoticeCentre::Banner> expected{{0, "正在被远程控制", "first"}, {1, "second", ""}};
        EXPECT_EQ(centre.banners, expected) << "a restarted notification centre starts without banners";
        EXPECT_EQ(post_notice("refuse", "").error(), NoticeError(notice_error::Refused{ENOBUFS, "too many"}));
    }
    bus.end();
    EXPECT_EQ(post_notice("a", "b").error(), NoticeError(notice_error::NoNotificationCentre{}));
}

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
