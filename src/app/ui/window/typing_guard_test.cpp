#include "app/ui/window/typing_guard.h"

#include <QApplication>
#include <QLineEdit>
#include <thread>

#include "app/ui/controls/dialog.h"
#include "app/ui/controls/text_field.h"
#include "app/ui/session/testing/session_window.h"

namespace quillomar::app::testing {
namespace {

using namespace std::chrono_literals;

constexpr Text kText{u"Text"};

/// A user with two open sessions, of which the second one is shown. Unexpected changes make the app discard
/// keys until the user clicks.
class TypingGuardTest : public ::testing::Test {
 protected:
    TypingGuardTest() {
        test.app.navigator.show(Page::Home);
        test.open(1, "Studio Mac");
        test.open(2, "Office PC");
        test.typing_guard.reaction = test.typing_guard.pause = 1h;
        test.receive(2);
        test.click("remote-video");
    }
    void end_session() {
        test.app.sessions.remove_ended_session(2, kText, "");
        test.app.navigator.show(Page::Home);
    }
    /// Does the same as the Connector.
    void open_session() {
        test.app.sessions.open_session_tab({.session = 3, .label = "Server", .target = "Server"});
        test.app.navigator.show(Page::Sessions);
        test.app.remote_sessions.set_full_view(false);
        test.process_pending_events();
    }
    /// Opens a dialog with a text field.
    QWidget* open_dialog() {
        auto* const content = new MacTextField("code", {});
        show_app_dialog(&test.window, {.title = kText, .content = content, .primary = {.label = kText}});
        test.process_pending_events();
        return content;
    }

    /// Presses a key like the X server, with a key code. Returns true if it has reached a remote computer.
    bool press(Qt::Key key, quint32 code, bool repeats = false) {
        const auto sent = [this] { return test.library.calls<call::session_send_input_event>().size(); };
        const std::size_t before = sent();
        for (const QEvent::Type type : {QEvent::ShortcutOverride, QEvent::KeyPress})
            send(type, key, code, repeats);
        test.process_pending_events();
        return sent() > before;
    }
    static void send(QEvent::Type type, Qt::Key key, quint32 code, bool repeats = false) {
        QKeyEvent event(type, key, {}, code, 0, 0, key == Qt::Key_A ? "a" : "", repeats);
        QApplication::sendEvent(QApplication::focusWidget(), &event);
    }
    /// Types a letter. Returns true if it has reached a remote computer.
    bool reaches_a_session() {
        const bool arrived = press(Qt::Key_A, kA);
        send(QEvent::KeyRelease, Qt::Key_A, kA);
        test.process_pending_events();
        return arrived;
    }
    /// Returns true if Tab moves the focus, as it does if keys aren't discarded.
    bool keys_work() {
        const QWidget* const before = QApplication::focusWidget();
        test.press(Qt::Key_Tab);
        return QApplication::focusWidget() != before;
    }

    static constexpr quint32 kA = 30 + 8, kEnter = 28 + 8;
    SessionWindow test;
};

TEST_F(TypingGuardTest, DiscardsKeysAfterASessionHasEndedUntilTheUserPauses) {
    EXPECT_TRUE(reaches_a_session());
    end_session();
    EXPECT_FALSE(reaches_a_session());
    for (const Qt::Key key : {Qt::Key_1, Qt::Key_Tab, Qt::Key_Space, Qt::Key_Tab, Qt::Key_Return})
        test.press(key);
    EXPECT_EQ(QApplication::focusWidget(), &test.window);
    EXPECT_EQ(test.app.navigator.pages(), std::vector{Page::Home});

    test.typing_guard.reaction = test.typing_guard.pause = 100ms;
    EXPECT_TRUE(wait_until([&] {
        QTest::qWait(150);
        return keys_work();
    }));
}

TEST_F(TypingGuardTest, DiscardsKeysIfASessionEndsWhileTheAppHandlesAKey) {
    QMetaObject::invokeMethod(&test.window, [this] { end_session(); }, Qt::QueuedConnection);
    reaches_a_session();
    EXPECT_FALSE(keys_work());
}

TEST_F(TypingGuardTest, UsesTheTimeWhenAKeyWasTyped) {
    test.typing_guard.reaction = test.typing_guard.pause = 100ms;
    const Instant before = base::monotonic_now();
    end_session();
    const Instant after = base::monotonic_now();
    std::this_thread::sleep_for(300ms);  // the app is busy
    const auto press_tab = [&](Instant typed) {
        QKeyEvent event(QEvent::KeyPress, Qt::Key_Tab, {});
        event.setTimestamp(
            std::chrono::duration_cast<std::chrono::milliseconds>(typed.time_since_epoch()).count());
        QApplication::sendEvent(&test.window, &event);
    };
    press_tab(before);
    EXPECT_EQ(QApplication::focusWidget(), &test.window);
    press_tab(after + 200ms);
    EXPECT_NE(QApplication::focusWidget(), &test.window);
}

TEST_F(TypingGuardTest, GivesUsersTimeToLookWhenTheyReturnToTheWindow) {
    const auto activate = [](QWidget& window) {
        window.show();
        window.activateWindow();
        EXPECT_TRUE(wait_until([&] { return window.isActiveWindow(); }));
    };
    for (auto* const time : {&test.typing_guard.reaction, &test.typing_guard.pause}) {
        test.app.navigator.show(Page::Home);
        test.click("rail-sessions");
        test.click("remote-video");
        test.typing_guard.reaction = test.typing_guard.pause = {};
        *time = 300ms;
        QWidget other;
        activate(other);
        test.app.sessions.remove_ended_session(test.app.sessions.active()->id, kText, "");
        test.app.navigator.show(Page::Home);
        QTest::qWait(400);
        activate(test.window);
        EXPECT_EQ(QApplication::focusWidget(), &test.window) << "no button may have the focus";
        EXPECT_FALSE(keys_work());
    }
}

TEST_F(TypingGuardTest, DiscardsKeysForADialogThatOpensUnexpectedly) {
    test.app.navigator.ask({.title = kText, .text = kText, .yes = kText});
    test.press(Qt::Key_Return);
    EXPECT_NE(test.app.navigator.question(), nullptr);
    test.click("dialog-primary");

    test.app.account.required_update.offer({.required = false});
    test.press(Qt::Key_Escape);
    EXPECT_TRUE(test.shows("dialog"));
}

TEST_F(TypingGuardTest, DiscardsKeysAfterADialogHasClosedUnexpectedly) {
    QWidget* const content = open_dialog();
    test.click("code");
    EXPECT_FALSE(reaches_a_session());
    close_overlay(content);
    EXPECT_FALSE(reaches_a_session());

    test.click("remote-video");
    EXPECT_TRUE(reaches_a_session());
    auto* const page = new QWidget(&test.window);
    show_app_dialog(page, {.title = kText, .primary = {.label = kText}});
    test.press(Qt::Key_Tab);
    delete page;
    test.process_pending_events();
    EXPECT_FALSE(reaches_a_session()) << "the dialog was closed together with its page";
}

TEST_F(TypingGuardTest, ADialogKeepsItsKeysIfAnotherPageOpensBelowIt) {
    test.app.navigator.show(Page::Home);
    open_dialog();
    test.click("code");
    open_session();
    EXPECT_FALSE(reaches_a_session());
    EXPECT_EQ(test.find<QLineEdit>("code")->text(), "a");
    test.click("dialog-primary");
    EXPECT_TRUE(reaches_a_session()) << "the session must have the focus after the dialog";
}

/// Input methods send the text that the user is composing when the focus leaves its field.
TEST_F(TypingGuardTest, DiscardsKeysIfASessionOpensWhileTheUserComposesAText) {
    test.app.navigator.show(Page::Home);
    test.click("home-target");
    QWidget* const field = test.find("home-target");
    QObject::connect(qApp, &QApplication::focusChanged, field, [field](const QWidget* left) {
        if (left != field) return;
        QInputMethodEvent composed;
        composed.setCommitString("nihao");
        QCoreApplication::sendEvent(field, &composed);
    });
    open_session();
    EXPECT_FALSE(reaches_a_session());
}

TEST_F(TypingGuardTest, DiscardsKeysForTheSignInPageIfItOpensUnexpectedly) {
    Q_EMIT test.app.account.signed_out();
    test.process_pending_events();
    test.press(Qt::Key_A);
    EXPECT_EQ(test.find<QLineEdit>("email-field")->text(), "");
}

/// Closing a tab takes some time on a slow network.
TEST_F(TypingGuardTest, DiscardsKeysForTheNextSessionIfTheUserTypesWhileATabIsClosing) {
    for (const bool types : {true, false}) {
        open_session();
        test.click("session-close-3");
        if (types) test.press(Qt::Key_A);
        test.library.answer<call::session_disconnect>({});
        test.process_pending_events();
        EXPECT_NE(reaches_a_session(), types);
    }
}

TEST_F(TypingGuardTest, TheRestOfATextDoesntArriveIfASessionHasReconnected) {
    EXPECT_TRUE(reaches_a_session());
    test.app.sessions.renew_session(2, 20);
    EXPECT_FALSE(reaches_a_session());

    test.click("remote-video");
    EXPECT_TRUE(reaches_a_session());
    test.typing_guard.pause = {};  // the user is no longer typing
    test.app.sessions.renew_session(2, 21);
    EXPECT_TRUE(reaches_a_session()) << "the user has waited for the session";
}

TEST_F(TypingGuardTest, AHeldKeyIsntRepeatedInTheSessionThatItHasOpened) {
    test.app.navigator.show(Page::Home);
    test.click("home-target");
    // Qt doesn't recognize all repetitions.
    for (const bool repeats : {false, true, false}) press(Qt::Key_Return, kEnter, repeats);
    open_session();
    EXPECT_FALSE(press(Qt::Key_Return, kEnter));
    EXPECT_TRUE(reaches_a_session()) << "the user is waiting for the session";
    send(QEvent::KeyRelease, Qt::Key_Return, kEnter);
    EXPECT_TRUE(press(Qt::Key_Return, kEnter));
}

TEST_F(TypingGuardTest, KeysReachASessionImmediatelyIfTheUserIsWaitingForIt) {
    const struct {
        const char* what;
        std::function<void()> act;
        bool waits;
    } cases[] = {
        {"a click on a button", [this] { test.click("home-refresh"); }, true},
        {"Enter in a field",
         [this] {
             test.click("home-target");
             test.press(Qt::Key_Return);
         },
         true},
        {"a click into a field", [this] { test.click("home-target"); }, false},
        {"typing after the click",
         [this] {
             test.click("home-refresh");
             test.press(Qt::Key_A);
         },
         false},
        {"a key without a text, such as the beginning of Alt+Tab",
         [this] {
             test.click("home-refresh");
             test.press(Qt::Key_Alt);
         },
         true},
        {"another change after the click",
         [this] {
             test.click("home-refresh");
             test.app.navigator.show(Page::Settings);
         },
         false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        test.app.navigator.show(Page::Home);
        c.act();
        open_session();
        EXPECT_EQ(reaches_a_session(), c.waits);
        test.library.answer<call::session_disconnect>({});
        test.app.sessions.close_session_tab(3);
        test.process_pending_events();
    }
}

TEST_F(TypingGuardTest, UsersOfASessionDontWaitAfterAClickNextToIt) {
    test.open_toolbar();
    test.click("toolbar-sound");
    end_session();
    EXPECT_FALSE(keys_work());
}

TEST_F(TypingGuardTest, KeysReachTheNextSessionImmediatelyAfterTheUserHasDisconnectedOne) {
    test.open_toolbar();
    test.click("toolbar-disconnect");
    test.library.answer<call::session_disconnect>({});
    test.process_pending_events();
    EXPECT_EQ(test.app.sessions.active()->id, 1);
    EXPECT_TRUE(reaches_a_session());
}

TEST_F(TypingGuardTest, KeysWorkImmediatelyOnAPageThatTheUserHasOpened) {
    test.click("sessions-home");
    test.find("rail-settings")->setFocus();
    test.press(Qt::Key_Space);
    EXPECT_EQ(test.app.navigator.pages().back(), Page::Settings);
    EXPECT_TRUE(keys_work());
    test.app.navigator.show(Page::Home);
    test.click("rail-sessions");
    EXPECT_TRUE(reaches_a_session());
}

}  // namespace
}  // namespace quillomar::app::testing
