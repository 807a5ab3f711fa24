#include "app/ui/session/ended_sessions_panel.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QLineEdit>
#include <thread>

#include "app/ui/controls/dialog.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/text_field.h"
#include "app/ui/session/testing/session_window.h"
#include "base/clock.h"

namespace quillomar::app::testing {
namespace {

constexpr Text kWhy{u"The person at the remote computer has ended the session.",
                    u"远程电脑的使用者结束了会话。", u"遠端電腦的使用者結束了工作階段。"};

class EndedSessionsPanelTest : public ::testing::Test {
 protected:
    EndedSessionsPanelTest() {
        test.open(1, "Studio Mac", "macOS");
        test.open(2, "Office PC", "Windows 11");
        test.typing_guard.reaction = test.typing_guard.pause = std::chrono::hours(1);
    }
    void end(std::int64_t tab) {
        test.app.sessions.remove_ended_session(tab, kWhy, "session/rendezvous: host refused");
        test.app.navigator.show(Page::Home);
    }

    /// Sends a key event like those from the X server. A session ignores events without a key code.
    void press_a() {
        constexpr quint32 kA = 30 + 8;
        QKeyEvent event(QEvent::KeyPress, Qt::Key_A, {}, kA, 0, 0, "a");
        QApplication::sendEvent(QApplication::focusWidget(), &event);
        test.process_pending_events();
    }
    std::size_t sent_keys() const { return test.library.calls<call::session_send_input_event>().size(); }

    SessionWindow test;
};

TEST_F(EndedSessionsPanelTest, IgnoresKeysRightAfterASessionHasEnded) {
    end(2);
    const std::size_t before = sent_keys();
    press_a();
    for (const Qt::Key key : {Qt::Key_1, Qt::Key_Tab, Qt::Key_Space, Qt::Key_Tab, Qt::Key_Return})
        test.press(key);
    EXPECT_EQ(sent_keys(), before);
    EXPECT_EQ(QApplication::focusWidget(), &test.window);
    EXPECT_EQ(test.app.navigator.pages(), std::vector{Page::Home});

    test.typing_guard.reaction = test.typing_guard.pause = std::chrono::milliseconds(100);
    EXPECT_TRUE(wait_until([&] {
        test.press(Qt::Key_Tab);
        QTest::qWait(150);
        return QApplication::focusWidget() != &test.window;
    })) << "the keyboard works again after a pause";
}

TEST_F(EndedSessionsPanelTest, IgnoresKeysIfASessionEndsWhileTheAppHandlesAKey) {
    test.click("session-tab-2");
    test.find("remote-video")->setFocus();
    QMetaObject::invokeMethod(&test.window, [this] { end(2); }, Qt::QueuedConnection);
    press_a();
    test.press(Qt::Key_Tab);
    EXPECT_EQ(QApplication::focusWidget(), &test.window);
}

TEST_F(EndedSessionsPanelTest, IgnoresKeysByTheTimeWhenTheyWereTyped) {
    test.typing_guard.reaction = test.typing_guard.pause = std::chrono::milliseconds(100);
    const Instant before = base::monotonic_now();
    end(2);
    const Instant after = base::monotonic_now();
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    const auto press_tab = [&](Instant typed) {
        QKeyEvent event(QEvent::KeyPress, Qt::Key_Tab, {});
        event.setTimestamp(
            std::chrono::duration_cast<std::chrono::milliseconds>(typed.time_since_epoch()).count());
        QApplication::sendEvent(&test.window, &event);
    };
    press_tab(before);
    EXPECT_EQ(QApplication::focusWidget(), &test.window);
    press_tab(after + std::chrono::milliseconds(200));
    EXPECT_NE(QApplication::focusWidget(), &test.window);
}

TEST_F(EndedSessionsPanelTest, IgnoresKeysIfASessionHasEndedWhileAnotherWindowWasActive) {
    test.click("session-tab-2");
    test.find("remote-video")->setFocus();
    const auto activate = [](QWidget& window) {
        window.show();
        window.activateWindow();
        EXPECT_TRUE(wait_until([&] { return window.isActiveWindow(); }));
    };
    QWidget other;
    activate(other);
    test.typing_guard.reaction = std::chrono::milliseconds(300);
    test.typing_guard.pause = {};
    end(2);
    QTest::qWait(400);
    activate(test.window);
    EXPECT_EQ(QApplication::focusWidget(), &test.window);
    test.press(Qt::Key_Tab);
    EXPECT_EQ(QApplication::focusWidget(), &test.window) << "the user hasn't had time to see the home page";
}

TEST_F(EndedSessionsPanelTest, KeysDontReachANewlyOpenedSession) {
    test.click("session-tab-2");
    test.find("remote-video")->setFocus();
    press_a();
    const std::size_t before = sent_keys();
    EXPECT_GT(before, 0);
    test.app.sessions.open_session_tab({.session = 3, .label = "Server", .target = "Server"});
    test.process_pending_events();
    const std::size_t released = sent_keys();
    press_a();
    EXPECT_EQ(sent_keys(), released);
}

TEST_F(EndedSessionsPanelTest, TypingInASessionDoesntAnswerAQuestion) {
    test.click("session-tab-2");
    test.app.navigator.ask({.title = kWhy, .text = kWhy, .yes = kWhy});
    QTest::keyClick(test.find("dialog"), Qt::Key_Return);
    EXPECT_NE(test.app.navigator.question(), nullptr);
}

TEST_F(EndedSessionsPanelTest, TypingInASessionDoesntDownloadAnUpdate) {
    test.click("session-tab-2");
    test.app.account.required_update.offer({.required = false});
    QTest::keyClick(test.find("dialog"), Qt::Key_Escape);
    EXPECT_TRUE(test.shows("dialog"));
}

TEST_F(EndedSessionsPanelTest, TypingInASessionDoesntReachTheSignInPage) {
    test.click("session-tab-2");
    Q_EMIT test.app.account.signed_out();
    test.process_pending_events();
    test.press(Qt::Key_A);
    EXPECT_EQ(test.find<QLineEdit>("email-field")->text(), "");
}

TEST_F(EndedSessionsPanelTest, TypingOnAnotherPageDoesntReachANewSession) {
    std::int64_t session = 3;
    for (const Page page : {Page::Home, Page::Settings}) {
        test.app.navigator.show(Page::Home);
        test.app.navigator.show(page);
        const QString name = QString::number(session);
        test.app.sessions.open_session_tab({.session = session++, .label = name, .target = name});
        test.app.navigator.show(Page::Sessions);
        test.find("remote-video")->setFocus();
        const std::size_t before = sent_keys();
        press_a();
        EXPECT_EQ(sent_keys(), before);
    }
}

TEST_F(EndedSessionsPanelTest, TypingInADialogDoesntReachANewSession) {
    test.app.navigator.show(Page::Home);
    auto* const code = new MacTextField("code", {});
    show_app_dialog(&test.window, {.title = kWhy, .content = code, .primary = {.label = kWhy}});
    test.click("code");
    test.app.sessions.open_session_tab({.session = 3, .label = "Server", .target = "Server"});
    test.app.navigator.show(Page::Sessions);
    test.process_pending_events();
    const std::size_t before = sent_keys();
    press_a();
    EXPECT_EQ(sent_keys(), before);
    EXPECT_EQ(code->text(), "a");
    test.click("dialog-primary");
    press_a();
    EXPECT_GT(sent_keys(), before) << "the session must have the focus after the dialog";
}

TEST_F(EndedSessionsPanelTest, KeysReachASessionImmediatelyIfTheUserHasClickedItsComputer) {
    const auto open_from_home = [&](std::int64_t session) {
        test.app.sessions.open_session_tab({.session = session, .label = "Server", .target = "Server"});
        test.app.navigator.show(Page::Sessions);
        test.find("remote-video")->setFocus();
        const std::size_t before = sent_keys();
        press_a();
        return sent_keys() > before;
    };
    test.app.navigator.show(Page::Home);
    QTest::mouseClick(&test.window, Qt::LeftButton);
    test.process_pending_events();
    EXPECT_TRUE(open_from_home(3));

    test.app.navigator.show(Page::Home);
    QTest::mouseClick(&test.window, Qt::LeftButton);
    test.press(Qt::Key_A);
    EXPECT_FALSE(open_from_home(4)) << "the user is typing something else";
}

TEST_F(EndedSessionsPanelTest, KeysForAnOpenSessionDontReachAComputerThatWasClickedBefore) {
    test.app.navigator.show(Page::Home);
    QTest::mouseClick(&test.window, Qt::LeftButton);  // on a computer that connects slowly
    test.click("rail-sessions");
    test.app.sessions.open_session_tab({.session = 3, .label = "Server", .target = "Server"});
    test.process_pending_events();
    test.find("remote-video")->setFocus();
    const std::size_t before = sent_keys();
    press_a();
    EXPECT_EQ(sent_keys(), before);
}

TEST_F(EndedSessionsPanelTest, KeysWorkImmediatelyAfterTheUserHasOpenedAPage) {
    test.app.navigator.show(Page::Home);
    test.click("rail-sessions");
    test.find("remote-video")->setFocus();
    const std::size_t before = sent_keys();
    press_a();
    EXPECT_GT(sent_keys(), before);

    test.click("sessions-home");
    test.find("rail-settings")->setFocus();
    test.press(Qt::Key_Space);
    EXPECT_EQ(test.app.navigator.pages().back(), Page::Settings);
    test.press(Qt::Key_Tab);
    EXPECT_NE(QApplication::focusWidget(), &test.window);
}

TEST_F(EndedSessionsPanelTest, KeysWorkImmediatelyOnAPageThatTheUserWaitsFor) {
    test.app.navigator.show(Page::Home);
    test.click("home-target");
    test.press(Qt::Key_Return);
    test.app.navigator.show(Page::TrustCenter);  // not while the app handles the key
    test.press(Qt::Key_Tab);
    EXPECT_NE(QApplication::focusWidget(), &test.window);

    test.app.navigator.show(Page::Settings);
    test.press(Qt::Key_Tab);
    EXPECT_EQ(QApplication::focusWidget(), &test.window) << "the user doesn't wait after another key";
}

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
