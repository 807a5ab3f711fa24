#include "platform/notices.h"

#include <gtest/gtest.h>

#include <map>
#include <vector>

#include "platform/testing/message_bus.h"

namespace quillomar::platform {
namespace {

using testing::BusProgram;
using testing::MessageBus;

/// A fake notification service, which numbers the notifications from 1. Like KDE, it doesn't show a
/// notification again that is replaced after it has disappeared.
class NoticeCentre {
 public:
    struct Notice {
        std::string title;
        std::string body;
        bool operator==(const Notice&) const = default;
    };
    std::vector<Notice> shown;                ///< safe to read after a notification has been posted
    std::map<std::uint32_t, Notice> history;  ///< the same

 private:
    std::uint32_t last_ = 0;
    BusProgram program_{{"org.freedesktop.Notifications"}, [this](sd_bus_message* call) {
                            if (sd_bus_message_is_method_call(call, nullptr, "CloseNotification")) {
                                std::uint32_t id = 0;
                                sd_bus_message_read(call, "u", &id);
                                history.erase(id);
                            }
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
                            const std::uint32_t id = replaces ? replaces : ++last_;
                            history[id] = {title, body};
                            if (!replaces) shown.push_back(history[id]);
                            return sd_bus_reply_method_return(call, "u", id);
                        }};
};

TEST(Notices, EachIsShownAndRemovesThePreviousOne) {
    MessageBus bus;
    EXPECT_EQ(post_notice("a", "b").error(), NoticeError(notice_error::NoNotificationCentre{}));
    for (int run = 0; run < 2; ++run) {
        NoticeCentre centre;
        const NoticeCentre::Notice first{"正在被远程控制", "first"}, second{"second", ""};
        EXPECT_TRUE(post_notice(first.title, first.body));
        EXPECT_TRUE(post_notice(second.title, second.body));
        EXPECT_EQ(centre.shown, (std::vector{first, second}));
        EXPECT_EQ(centre.history, (std::map<std::uint32_t, NoticeCentre::Notice>{{2, second}}));
        EXPECT_EQ(post_notice("refuse", "").error(), NoticeError(notice_error::Refused{ENOBUFS, "too many"}));
    }
    bus.end();
    EXPECT_EQ(post_notice("a", "b").error(), NoticeError(notice_error::NoNotificationCentre{}));
}

}  // namespace
}  // namespace quillomar::platform
