#include "app/ui/session/ended_sessions_panel.h"

#include <gtest/gtest.h>

#include "app/ui/controls/label.h"
#include "app/ui/session/testing/session_window.h"

namespace quillomar::app::testing {
namespace {

constexpr Text kWhy{u"The person at the remote computer has ended the session.",
                    u"远程电脑的使用者结束了会话。", u"遠端電腦的使用者結束了工作階段。"};

class EndedSessionsPanelTest : public ::testing::Test {
 protected:
    EndedSessionsPanelTest() {
        test.open(1, "Studio Mac", "macOS");
        test.open(2, "Office PC", "Windows 11");
    }
    void end(std::int64_t tab) {
        test.app.sessions.remove_ended_session(tab, kWhy, "session/rendezvous: host refused");
        test.app.navigator.show(Page::Home);
    }

    SessionWindow test;
};

TEST_F(EndedSessionsPanelTest, OffersToConnectAgainOnceTheComputerAcceptsIt) {
    test.app.sessions.remove_ended_session(2, kWhy, "", std::chrono::hours(1));
    test.app.navigator.show(Page::Home);
    EXPECT_TRUE(test.shows("ended-session"));
    EXPECT_FALSE(test.shows("ended-session-connect"));
    test.click("ended-session-dismiss");
    test.app.sessions.remove_ended_session(1, kWhy, "", std::chrono::milliseconds(300));
    EXPECT_TRUE(wait_until([&] { return test.shows("ended-session-connect"); }));
}

TEST_F(EndedSessionsPanelTest, ShowsEndedSessionsUntilTheyAreDismissed) {
    end(2);
    end(1);
    EXPECT_EQ(test.find<Label>("ended-session-reason")->text(), kWhy.english);
    test.save_screenshots("home-ended-sessions");
    test.click("ended-session-details");
    EXPECT_EQ(test.app.navigator.question()->details, "session/rendezvous: host refused");
    test.app.navigator.answer(false);
    for (int left = 2; left > 0; --left) {
        EXPECT_EQ(test.app.sessions.ended().size(), left);
        test.click("ended-session-dismiss");
    }
    EXPECT_FALSE(test.shows("ended-session"));
}

TEST_F(EndedSessionsPanelTest, ShowsAnotherSessionOnlyIfTheUserOpensIt) {
    end(2);
    EXPECT_EQ(test.app.sessions.active(), nullptr);
    test.click("rail-sessions");
    EXPECT_TRUE(test.shows("session-view-1"));
}

}  // namespace
}  // namespace quillomar::app::testing
