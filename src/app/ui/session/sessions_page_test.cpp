#include "app/ui/session/sessions_page.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QTest>

#include "app/ui/session/remote_view_controls.h"
#include "app/ui/session/testing/session_window.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app::testing {
namespace {

TEST(SessionsPageTest, SelectsAndClosesTabs) {
    SessionWindow test;
    test.open(1, "Studio Mac", "macOS");
    test.open(2, "Office PC", "Windows 11");
    test.open(3, "Build server", "Linux");
    test.receive(1);
    test.receive(2);
    test.save_screenshots("sessions");
    EXPECT_TRUE(test.find("session-view-3")->isVisible());

    test.click("session-tab-1");
    EXPECT_EQ(test.app.sessions.active_index(), 0);
    EXPECT_TRUE(test.find("session-view-1")->isVisible());
    EXPECT_EQ(QApplication::focusWidget()->objectName(), "remote-video")
        << "the video has the focus after a tab was selected";

    // A click on the active tab leaves the focus in the bar.
    test.click("session-tab-1");
    test.press(Qt::Key_2);
    EXPECT_EQ(test.app.sessions.active_index(), 1);
    test.click("session-tab-2");
    test.press(Qt::Key_4);
    EXPECT_EQ(test.app.sessions.active_index(), 1) << "there is no fourth tab";

    test.click("session-close-2");
    EXPECT_FALSE(test.find("session-close-2")->isEnabled());
    test.library.answer_always<call::session_disconnect>({});
    test.process_pending_events();
    EXPECT_FALSE(test.shows("session-tab-2"));
    EXPECT_TRUE(test.shows("session-view-3"));

    test.click("session-close-1");
    test.click("session-close-3");
    EXPECT_EQ(test.app.navigator.pages(), std::vector{Page::Start}) << "closing the last tab leaves the page";
}

TEST(SessionsPageTest, ReordersTabsByDragging) {
    SessionWindow test;
    for (const int session : {1, 2, 3}) test.open(session, QString("Computer %1").arg(session));
    auto* const chip = test.find("session-tab-1");
    const QPoint end = chip->mapFromGlobal(test.find("session-tab-3")->mapToGlobal(QPoint(60, 10)));
    QTest::mousePress(chip, Qt::LeftButton, {}, {20, 10});
    for (const int x : {30, 60, end.x()}) QTest::mouseMove(chip, {x, 10});
    test.save_screenshots("sessions-dragged");
    QTest::mouseRelease(chip, Qt::LeftButton, {}, {20, 10});
    std::vector<std::int64_t> order;
    for (const SessionTab& tab : test.app.sessions.tabs()) order.push_back(tab.id);
    EXPECT_EQ(order, (std::vector<std::int64_t>{2, 3, 1}));
    EXPECT_EQ(test.app.sessions.active_index(), 1) << "session 3 is still active";
}

TEST(SessionsPageTest, ScrollsToTheActiveTab) {
    SessionWindow test({800, 600});
    for (int session = 1; session <= 8; ++session) test.open(session, QString("Computer %1").arg(session));
    const auto is_in_sight = [&](const char* name) {
        const QWidget* const tab = test.find(name);
        return tab->visibleRegion().boundingRect() == tab->rect();
    };
    EXPECT_TRUE(is_in_sight("session-tab-8"));
    test.app.sessions.select_session_index(0);
    test.process_pending_events();
    EXPECT_TRUE(is_in_sight("session-tab-1"));
}

TEST(SessionsPageTest, FullScreenStaysOnWhenSwitchingTabs) {
    SessionWindow test;
    test.open_full_screen(1, "Studio Mac", "macOS");
    EXPECT_TRUE(test.window.isFullScreen())
        << "full screen starts before the first frame, which would jump otherwise";
    test.open_full_screen(2, "Office PC", "Windows 11");
    test.receive(1);
    test.receive(2);
    EXPECT_TRUE(test.window.isFullScreen());
    EXPECT_FALSE(test.shows("session-tabs-bar"));

    EXPECT_FALSE(test.shows("fullscreen-session-switcher")) << "the switcher is part of the toolbar";
    test.open_toolbar();
    test.click("fullscreen-session-switcher");
    test.save_screenshots("sessions-switcher");
    test.click("session-entry-0");
    EXPECT_EQ(test.app.sessions.active_index(), 0);
    EXPECT_TRUE(test.window.isFullScreen());

    // The window manager ends full screen.
    test.window.showNormal();
    EXPECT_TRUE(wait_until([&] { return test.shows("session-tabs-bar"); }));
    EXPECT_FALSE(test.shows("fullscreen-session-switcher"));

    test.open_toolbar();
    test.click("toolbar-fullscreen");
    EXPECT_TRUE(test.window.isFullScreen());
    test.app.navigator.show(Page::Settings);
    EXPECT_FALSE(test.window.isFullScreen()) << "only sessions use full screen";
}

TEST(SessionsPageTest, EntersFullScreenFromAMaximizedWindow) {
    SessionWindow test;
    test.window.showMaximized();
    test.open_full_screen(1, "Studio Mac", "macOS");
    EXPECT_TRUE(test.app.remote_sessions.full_view());
    // These are the states that openbox reports.
    const Qt::WindowStates states[] = {Qt::WindowNoState, Qt::WindowMaximized, Qt::WindowFullScreen};
    for (const Qt::WindowStates state : states) test.window.setWindowState(state);
    EXPECT_TRUE(test.app.remote_sessions.full_view());

    // The session ends before the window is in full screen.
    test.window.setWindowState(Qt::WindowNoState);
    test.app.remote_sessions.set_full_view(false);
    test.window.setWindowState(Qt::WindowFullScreen);
    EXPECT_TRUE(wait_until([&] { return !test.window.isFullScreen(); }));
}

TEST(SessionsPageTest, OffersTheHomePageWithoutSessions) {
    SessionWindow test;
    test.app.navigator.show(Page::Sessions);
    test.save_screenshots("sessions-none");
    test.click("sessions-empty-home");
    EXPECT_EQ(test.app.navigator.pages(), std::vector{Page::Start});
}

}  // namespace
}  // namespace quillomar::app::testing
