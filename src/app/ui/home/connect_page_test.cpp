#include "app/ui/controls/label.h"
#include "app/ui/controls/list_row.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/testing/test_window.h"

namespace quillomar::app::testing {
namespace {

void open_connect_page(TestWindow& test) {
    test.app.navigator.show(Page::Connect);
    test.process_pending_events();
}

TEST(ConnectPage, AsksTheUserToSignIn) {
    TestWindow test;
    open_connect_page(test);
    EXPECT_FALSE(test.shows("connect-problem"));
    test.save_screenshots("connect");

    test.type("host-address-field", "10.0.0.5:21230");
    test.press(Qt::Key_Return);
    EXPECT_EQ(test.find<Label>("connect-problem")->text(), "Please sign in first");
    test.save_screenshots("connect-problem");
    test.type("host-address-field", "12345678");
    test.click("connect-button");
    EXPECT_EQ(test.find<Label>("connect-problem")->text(), "Sign in before using an 8-digit access ID");
    EXPECT_FALSE(test.shows("recent-target"));
    EXPECT_TRUE(test.library.calls<call::connect>().empty());

    EXPECT_EQ(test.find<MacButton>("account-pill")->text(), "Sign in");
    test.click("account-pill");
    EXPECT_EQ(test.app.navigator.pages(), std::vector{Page::SignIn});
}

TEST(ConnectPage, HidesTheRailInANarrowWindow) {
    TestWindow test({959, 700});
    open_connect_page(test);
    EXPECT_FALSE(test.shows("rail-settings"));
    test.save_screenshots("connect-narrow");
    test.click("connect-settings");
    EXPECT_EQ(test.app.navigator.pages().back(), Page::Settings);

    test.app.navigator.leave(Page::Settings);
    test.window.resize(960, 700);
    EXPECT_TRUE(test.shows("rail-settings"));
    EXPECT_FALSE(test.shows("connect-settings"));

    test.window.resize(520, 700);
    test.process_pending_events();
    EXPECT_GT(test.find("connect-button")->y(), test.find("host-address-field")->y());
    test.save_screenshots("connect-phone");
}

TEST(ConnectPage, ListsRecentTargets) {
    TestWindow test;
    open_connect_page(test);
    test.library.answer_always<call::account_save_session>({});
    test.library.answer_always<call::controller_hardware_status>(
        {.available = true, .reason = "available", .backend = "enclave", .detail = ""});
    const bridge::AccountSession session{.base_url = "http://127.0.0.1:1", .access_token = "token"};
    result(test.app.account.set_account_session(session, result(test.app.account.begin_sign_in())));
    const auto recent = [&] {
        QStringList targets;
        for (const auto* const row : test.window.findChildren<MacListRow*>("recent-target"))
            if (row->isVisible()) targets << row->text();
        return targets;
    };
    for (const char digit : std::string_view("abcdea")) {
        const QString target(32, QChar(digit));
        test.app.sessions.open_session_tab({.session = digit, .label = "", .target = target});
        test.type("host-address-field", target);
        test.click("connect-button");
        ASSERT_TRUE(wait_until([&] { return test.app.navigator.pages().back() == Page::Sessions; }));
        test.app.navigator.leave(Page::Sessions);
        test.process_pending_events();
    }
    EXPECT_EQ(recent(),
              (QStringList{QString(32, 'a'), QString(32, 'e'), QString(32, 'd'), QString(32, 'c')}));
    test.save_screenshots("connect-recent");
}

}  // namespace
}  // namespace quillomar::app::testing
