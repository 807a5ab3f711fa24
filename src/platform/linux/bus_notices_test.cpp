#include "platform/notices.h"

#include <gtest/gtest.h>

#include "platform/testing/message_bus.h"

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

}  // namespace
}  // namespace quillomar::platform
