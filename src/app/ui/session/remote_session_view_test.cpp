#include "app/ui/session/remote_session_view.h"

#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QApplication>
#include <QFileDialog>

#include "app/core/common/app_logger.h"
#include "app/core/session/testing/shared_folder.h"
#include "app/core/testing/browser.h"
#include "app/ui/controls/clickable_widget.h"
#include "app/ui/controls/label.h"
#include "app/ui/session/remote_view_controls.h"
#include "app/ui/session/testing/session_window.h"

namespace quillomar::app::testing {
namespace {

constexpr QSize kWindow{1600, 928};

class RemoteSessionViewTest : public ::testing::Test {
 protected:
    RemoteSessionViewTest() {
        test.open(1, "Studio Mac", "macOS");
        test.receive(1, {1600, 900});
        test.window.resize(kWindow);
        test.process_pending_events();
        leave_toolbar();  // the previous test may have left the pointer there
    }
    RemoteViewControls& controls() { return *test.find<RemoteViewControls>("remote-view-controls"); }
    /// Moves the pointer to the middle of the video.
    void leave_toolbar() { test.hover("remote-video"); }

    SessionWindow test{kWindow};
};

TEST_F(RemoteSessionViewTest, ToolbarOpensAndClosesWithThePointer) {
    controls().auto_hide_delay = 30ms;
    EXPECT_FALSE(test.shows("toolbar-quality"));
    test.open_toolbar();
    EXPECT_TRUE(test.shows("toolbar-quality"));
    test.save_screenshots("session");

    leave_toolbar();
    EXPECT_TRUE(wait_until([&] { return !controls().is_expanded(); }));

    // An open panel keeps the toolbar open.
    test.open_toolbar();
    test.click("toolbar-quality");
    leave_toolbar();
    QTest::qWait(100);
    test.save_screenshots("session-quality");
    EXPECT_TRUE(controls().is_expanded());
    test.click("stream-hide");
    EXPECT_TRUE(wait_until([&] { return !controls().is_expanded(); }));
}

TEST_F(RemoteSessionViewTest, PointerBelowTheVideoIsAtItsLowerEdge) {
    test.hover("session-link-strip");
    const auto [session, event] = test.library.calls<call::session_send_input_event>().back();
    EXPECT_EQ(event.pointer_action, bridge::PointerActionDto::Move);
    EXPECT_EQ(event.y, 899 << 16);
}

TEST_F(RemoteSessionViewTest, KeyboardFocusKeepsTheToolbarOpen) {
    controls().auto_hide_delay = 1ms;
    test.find("toolbar-show")->setFocus(Qt::TabFocusReason);
    test.press(Qt::Key_Space);
    test.press(Qt::Key_Tab);
    EXPECT_TRUE(controls().isAncestorOf(test.window.focusWidget()));
    test.find("toolbar-hide")->setFocus(Qt::TabFocusReason);
    test.press(Qt::Key_Space);
    EXPECT_FALSE(controls().is_expanded());
    EXPECT_TRUE(test.find("remote-video")->hasFocus());
}

TEST_F(RemoteSessionViewTest, ShortcutOpensTheToolbar) {
    constexpr quint32 kHome = 102 + 8;  // key code of the X server
    const auto press_home = [&](Qt::KeyboardModifiers modifiers) {
        QKeyEvent event(QEvent::KeyPress, Qt::Key_Home, modifiers, kHome, 0, 0);
        QApplication::sendEvent(test.find("remote-video"), &event);
        test.process_pending_events();
    };
    test.find("remote-video")->setFocus();
    press_home(Qt::ControlModifier);
    EXPECT_TRUE(test.find("remote-video")->hasFocus()) << "this shortcut belongs to the remote computer";
    press_home(Qt::ControlModifier | Qt::AltModifier);
    EXPECT_TRUE(test.find("toolbar-quality")->hasFocus());
    test.press(Qt::Key_Space);
    EXPECT_TRUE(test.shows("stream-hide"));
    test.press(Qt::Key_Escape);
    EXPECT_FALSE(test.shows("stream-hide"));
    EXPECT_TRUE(test.find("remote-video")->hasFocus());
    EXPECT_FALSE(controls().is_expanded());
}

TEST_F(RemoteSessionViewTest, UsersCanReconnectAfterTooManyAutomaticReconnects) {
    int attempts = 0;
    test.app.remote_sessions.reconnect_session_tab = [&](std::int64_t) {
        return QtFuture::makeReadyFuture(++attempts > 1);
    };
    test.show(1, {.link_lost = bridge::SessionLinkLost{.code = "downlink_silent", .message = ""}});
    ASSERT_TRUE(wait_until([&] { return test.shows("session-connect-again"); }));
    test.save_screenshots("session-reconnects-paused");
    controls().focus_toolbar();
    for (int i = 0; i < 20 && !test.find("session-connect-again")->hasFocus(); ++i) test.press(Qt::Key_Tab);
    test.press(Qt::Key_Return);
    EXPECT_EQ(attempts, 2);
    EXPECT_FALSE(test.shows("session-connect-again"));
}

TEST_F(RemoteSessionViewTest, StatusUpdatesDontKeepTheToolbarOpen) {
    controls().auto_hide_delay = 100ms;
    test.open_toolbar();
    leave_toolbar();
    EXPECT_TRUE(wait_until([&] {
        Q_EMIT test.app.remote_sessions.of(1).changed();
        return !controls().is_expanded();
    }));
}

TEST_F(RemoteSessionViewTest, ClicksBesideTheToolbarReachTheVideo) {
    test.open_toolbar();
    QWidget* const view = test.find("session-view-1");
    QWidget* const video = test.find("remote-video");
    const QWidget* const hide = test.find("toolbar-hide");
    const QPoint beside_hide = hide->mapTo(view, QPoint(-5, 5));
    EXPECT_EQ(view->childAt(beside_hide), video);
    EXPECT_NE(view->childAt(hide->mapTo(view, QPoint(5, 5))), video);
}

/// Counts how often a widget is painted.
class PaintCounter : public QObject {
 public:
    explicit PaintCounter(QWidget* widget) { widget->installEventFilter(this); }
    int count = 0;

 protected:
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::Paint) ++count;
        return false;
    }
};

TEST_F(RemoteSessionViewTest, ToolbarIsntRepaintedWithEachVideoFrame) {
    test.open_toolbar();
    test.click("toolbar-quality");
    const PaintCounter picture(test.find("remote-video")), button(test.find("toolbar-sound")),
        setting(test.find("stream-view"));
    for (int i = 0; i < 3; ++i) {
        test.present(1, {1600, 900});
        test.process_pending_events();
    }
    EXPECT_EQ(picture.count, 3);
    EXPECT_EQ(button.count, 0);
    EXPECT_EQ(setting.count, 0);
}

TEST_F(RemoteSessionViewTest, ToolbarFitsIntoNarrowWindows) {
    for (const int width : {1200, 1000, 960, 800, 620, 590, 400}) {
        test.window.resize(width, 700);
        test.process_pending_events();
        test.open_toolbar();
        for (const QWidget* const button :
             test.find("remote-view-controls")->findChildren<ClickableWidget*>()) {
            if (!button->isVisible()) continue;
            EXPECT_EQ(button->visibleRegion().boundingRect(), button->rect())
                << button->objectName().toStdString() << " in a window of " << width;
            EXPECT_GE(button->width(), button->sizeHint().width());
        }
    }
}

TEST_F(RemoteSessionViewTest, ToolbarCanBeDraggedAndSnapsBack) {
    test.open_toolbar();
    const QPoint home = controls().pos();
    const auto drag = [&](QPoint offset) {
        QWidget* const title = test.find("toolbar-title");
        const QPoint start(5, 5);
        QTest::mousePress(title, Qt::LeftButton, {}, start);
        QTest::mouseMove(title, start + offset / 2);
        QTest::mouseMove(title, title->mapFromGlobal(title->mapToGlobal(start) + offset - offset / 2));
        QTest::mouseRelease(title, Qt::LeftButton, {}, start);
        test.process_pending_events();
    };
    drag({0, 43});
    EXPECT_EQ(controls().pos(), home);
    drag({0, 44});
    EXPECT_EQ(controls().pos(), home + QPoint(0, 44));
    drag({9000, 9000});
    EXPECT_TRUE(test.find("session-view-1")->rect().intersects(controls().geometry()));
    test.window.resize(800, 600);
    test.process_pending_events();
    EXPECT_TRUE(test.find("session-view-1")->rect().intersects(controls().geometry()));
}

TEST_F(RemoteSessionViewTest, VideoKeepsTheFocusAfterAToolbarClick) {
    test.open_toolbar();
    test.click("toolbar-diagnostics");
    EXPECT_EQ(QApplication::focusWidget()->objectName(), "remote-video");
}

TEST_F(RemoteSessionViewTest, ShowsMutedOnlyIfMutingHasSucceeded) {
    test.open_toolbar();
    const auto label = [&] { return test.find<QAbstractButton>("toolbar-sound")->text(); };
    test.library.answer<call::session_set_audio_muted>({.error = bridge::ConnectErrorInfo()});
    test.click("toolbar-sound");
    EXPECT_EQ(label(), "Sound");
    test.library.answer<call::session_set_audio_muted>({});
    test.click("toolbar-sound");
    EXPECT_EQ(label(), "Muted");

    // The library's next session is muted, too.
    test.library.answer<call::session_set_audio_muted>({});
    test.app.sessions.renew_session(1, 5);
    EXPECT_EQ(test.library.calls<call::session_set_audio_muted>().back(), std::tuple(5, true));
    EXPECT_EQ(label(), "Muted");
}

TEST_F(RemoteSessionViewTest, SwitchesTheRemoteDisplaysMode) {
    test.show(1, {.supported_resolutions = bridge::SupportedResolutions{
                      .modes = {{.width = 1920, .height = 1080}, {.width = 2560, .height = 1440}},
                      .original_width = 2560,
                      .original_height = 1440,
                      .current_width = 1920,
                      .current_height = 1080,
                      .current_hidpi = false}});
    test.open_toolbar();
    test.click("toolbar-quality");
    test.click("stream-quality-3");
    test.click("resolution-picker");
    test.save_screenshots("session-resolution");
    test.click("resolution-choice-0:2560x1440:oneToOne");
    EXPECT_EQ(test.find<QAbstractButton>("resolution-picker")->text(), "Switching…");
    EXPECT_FALSE(test.find("resolution-picker")->isEnabled());
}

TEST_F(RemoteSessionViewTest, SendsABitrateChosenWithTheWheel) {
    test.library.answer_always<call::session_apply_video_options>({});
    test.open_toolbar();
    test.click("toolbar-quality");
    test.click("stream-quality-3");
    QWidget* const slider = test.find("stream-bitrate");
    const QPointF at = slider->rect().center();
    QWheelEvent turn(at, slider->mapToGlobal(at), {}, {0, 120}, {}, {}, Qt::NoScrollPhase, false);
    QCoreApplication::sendEvent(slider, &turn);
    test.process_pending_events();
    const auto calls = test.library.calls<call::session_apply_video_options>();
    EXPECT_GT(std::get<1>(calls.back()).custom_ratio, 0.67);
    test.save_screenshots("session-bitrate");
}

TEST_F(RemoteSessionViewTest, DiagnosticsOverlayLetsThePointerThrough) {
    test.open_toolbar();
    test.click("toolbar-diagnostics");
    EXPECT_FALSE(test.shows("diagnostics-overlay")) << "there are no statistics yet";
    bridge::VideoReceiveStats stats;
    stats.fps = 60;
    stats.codec = "vp9";
    stats.width = 1600;
    stats.height = 900;
    stats.rx_kbps = 8340;
    stats.latency_us = 14000;
    stats.timing_available = true;
    stats.decoder_issues = 1;
    stats.decoder_issue = "a picture without its key frame";
    stats.audio.state = "playing";
    stats.audio.device_name = "Built-in speakers";
    stats.audio.sample_rate = 48000;
    stats.audio.channels = 2;
    test.library.answer_always<call::session_stats>(stats);
    EXPECT_TRUE(wait_until([&] { return test.shows("diagnostics-overlay"); }));
    test.save_screenshots("session-diagnostics");
    const QWidget* const overlay = test.find("diagnostics-overlay");
    EXPECT_EQ(test.window.childAt(overlay->mapTo(&test.window, QPoint(20, 20))), test.find("remote-video"));

    test.window.resize(800, 480);
    test.process_pending_events();
    test.save_screenshots("session-diagnostics-low");
    EXPECT_EQ(overlay->visibleRegion().boundingRect(), overlay->rect()) << "all rows must be visible";
}

TEST_F(RemoteSessionViewTest, FilePanelCanBeClosedInALowWindow) {
    std::filesystem::create_directories(std::filesystem::path(qgetenv("HOME").toStdString()) / "Downloads");
    test.window.resize(800, 480);
    test.open_toolbar();
    test.click("toolbar-files");
    test.library.answer<call::session_file_open>(opened());
    std::vector<bridge::FileEntryInfo> files;
    for (const char* const name : {"plan.txt", "garden.txt", "house.txt", "street.txt"})
        files.push_back(entry(name));
    test.library.answer<call::session_file_list_directory>(page(files));
    test.process_pending_events();
    test.library.answer_always<call::session_start_file_pull>(
        {.status = transfer(1, bridge::FileTransferStateDto::Queued, 0, 1000)});
    for (const auto& file : files) test.click(("remote-file-" + file.name).c_str());
    test.click("files-pull");
    test.process_pending_events();
    test.save_screenshots("session-files-low");
    const QWidget* const close = test.find("files-close");
    EXPECT_EQ(close->visibleRegion().boundingRect(), close->rect());
    test.click("files-close");
    EXPECT_FALSE(test.shows("file-panel"));

    // The transfers are still listed after a visit to the home page.
    test.app.navigator.leave(Page::Sessions);
    test.app.navigator.show(Page::Sessions);
    test.process_pending_events();
    test.open_toolbar();
    test.click("toolbar-files");
    EXPECT_EQ(test.find<Label>("pull-name-0")->text(), "street.txt");
}

TEST_F(RemoteSessionViewTest, WritesAReportIntoTheChosenFolder) {
    const quillomar::testing::TemporaryFolder folder;
    Browser files;
    std::filesystem::create_directories(log_directory());
    test.open_toolbar();
    test.click("toolbar-report");
    auto* const dialog = test.find<QFileDialog>("folder-dialog");
    EXPECT_EQ(dialog->windowTitle(), "Folder for the problem report");
    dialog->setDirectory(QString::fromStdString(folder.path().string()));
    static_cast<QDialog*>(dialog)->accept();
    EXPECT_TRUE(wait_until([&] { return !files.opened().empty(); }));
    EXPECT_EQ(files.opened().front(), "file://" + folder.path().string());
    EXPECT_EQ(test.app.navigator.notice()->text.to_string().toStdString(),
              "The problem report is in " + folder.path().string());
    const auto written = std::filesystem::directory_iterator(folder.path());
    ASSERT_NE(written, std::filesystem::directory_iterator()) << "the folder is empty";
    EXPECT_TRUE(written->path().filename().string().starts_with("quillomar-screen-"));
}

TEST_F(RemoteSessionViewTest, DisconnectLeavesFullScreenAndCanBePressedOnce) {
    test.open_toolbar();
    test.click("toolbar-fullscreen");
    EXPECT_TRUE(test.window.isFullScreen());
    test.open_toolbar();
    test.click("toolbar-disconnect");
    EXPECT_FALSE(test.window.isFullScreen());
    EXPECT_EQ(test.find<QAbstractButton>("toolbar-disconnect")->text(), "Disconnecting…");
    EXPECT_FALSE(test.find("toolbar-disconnect")->isEnabled());
    test.library.answer<call::session_disconnect>({});
    test.process_pending_events();
    EXPECT_EQ(test.app.navigator.pages(), std::vector{Page::Start});
}

TEST_F(RemoteSessionViewTest, NarrowToolbarMovesButtonsIntoAMenu) {
    test.window.resize(599, 700);
    test.open_toolbar();
    EXPECT_FALSE(test.shows("toolbar-fullscreen"));
    test.click("toolbar-more");
    test.save_screenshots("session-phone");
    test.click("more-toolbar-fullscreen");
    EXPECT_TRUE(test.app.remote_sessions.full_view());

    test.app.remote_sessions.set_full_view(false);
    test.window.resize(600, 700);
    test.open_toolbar();
    EXPECT_TRUE(test.shows("toolbar-fullscreen"));
    EXPECT_FALSE(test.shows("toolbar-more"));
    test.save_screenshots("session-600");
    const QWidget* const disconnect = test.find("toolbar-disconnect");
    EXPECT_EQ(disconnect->visibleRegion().boundingRect(), disconnect->rect())
        << "the whole button must be visible";
}

}  // namespace
}  // namespace quillomar::app::testing
