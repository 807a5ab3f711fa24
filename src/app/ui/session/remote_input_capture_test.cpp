#include "app/ui/session/remote_input_capture.h"

#include <gmock/gmock.h>
#include <linux/input-event-codes.h>

#include <QShortcut>

#include "app/core/session/testing/shown_session.h"
#include "app/ui/testing/test_controls.h"

namespace quillomar::app::testing {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

class RemoteInputCaptureTest : public ::testing::Test, protected ShownSession {
 protected:
    RemoteInputCaptureTest() {
        new RemoteInputCapture(view, session);
        receive_frame({200, 100});
        page.process_pending_events();
    }
    ~RemoteInputCaptureTest() override { delete view; }

    /// Sends a key event like those from the X server. If `kernel_code` is 0, no key has caused the event.
    void key(QEvent::Type type, quint32 kernel_code, quint32 x11_state = 0, bool repeats = false) {
        QKeyEvent event(type, Qt::Key_Tab, Qt::NoModifier, kernel_code ? kernel_code + 8 : 0, 0, x11_state,
                        "", repeats);
        QCoreApplication::sendEvent(page.focusWidget(), &event);
    }
    std::vector<std::string> sent() {
        std::vector<std::string> all;
        const auto events = sent_input();
        for (std::size_t i = std::exchange(seen_, events.size()); i < events.size(); ++i) {
            const auto& event = events[i];
            const std::string what = event.kind == bridge::InputEventKind::Keyboard
                                         ? "key " + std::to_string(static_cast<int>(event.key_action)) + " " +
                                               std::to_string(event.hid_usage & 255)
                                     : event.kind == bridge::InputEventKind::Mouse
                                         ? "mouse " + std::to_string(static_cast<int>(event.pointer_action)) +
                                               " " + std::to_string(event.buttons)
                                         : "scroll " + std::to_string(event.scroll_dx / 65536) + " " +
                                               std::to_string(event.scroll_dy / 65536);
            all.push_back(what);
        }
        return all;
    }

    RemoteVideoView* const view = new RemoteVideoView(session);
    QWidget* const other = new QWidget;
    TestControls page{{stretched(view), other}, {340, 240}};

 private:
    std::size_t seen_ = 0;
};

TEST_F(RemoteInputCaptureTest, CapturesEveryKnownKey) {
    int shortcuts = 0;
    new QShortcut(Qt::Key_Tab, &page, [&] { ++shortcuts; });
    key(QEvent::KeyPress, KEY_TAB);
    key(QEvent::KeyRelease, KEY_TAB, 0, true);
    key(QEvent::KeyPress, KEY_TAB, 0, true);
    key(QEvent::KeyRelease, KEY_TAB);
    EXPECT_THAT(sent(), ElementsAre("key 0 43", "key 0 43", "key 1 43"));
    EXPECT_TRUE(view->hasFocus());
    EXPECT_EQ(shortcuts, 0);
    key(QEvent::KeyPress, 0);
    EXPECT_THAT(sent(), IsEmpty());
}

TEST_F(RemoteInputCaptureTest, SendsTheButtonsThatAreStillPressed) {
    const QPoint middle = view->rect().center();
    QTest::mousePress(view, Qt::LeftButton, {}, middle);
    QTest::mousePress(view, Qt::MiddleButton, {}, middle);
    QTest::mouseRelease(view, Qt::LeftButton, {}, middle);
    QTest::mouseRelease(view, Qt::MiddleButton, {}, {-5, -5});
    QTest::mouseClick(view, Qt::RightButton, {}, middle);
    QTest::mouseDClick(view, Qt::RightButton, {}, middle);
    QTest::mouseRelease(view, Qt::RightButton, {}, middle);
    EXPECT_THAT(sent(), ElementsAre("mouse 1 1", "mouse 1 5", "mouse 2 4", "mouse 2 0",  //
                                    "mouse 1 2", "mouse 2 0", "mouse 1 2", "mouse 2 0"));
}

/// After a click on another widget, the next event has no valid position in the window.
TEST_F(RemoteInputCaptureTest, ThePointerDoesntJumpToTheCornerAfterAClickOnTheToolbar) {
    const QPointF middle = view->rect().center();
    QMouseEvent event(QEvent::MouseMove, middle, QPointF(-1, -1), view->mapToGlobal(middle), Qt::NoButton,
                      Qt::NoButton, Qt::NoModifier);
    QCoreApplication::sendEvent(view, &event);
    const bridge::InputEvent moved = sent_input().back();
    EXPECT_EQ(std::pair(moved.x / 65536, moved.y / 65536), std::pair(99, 49));
}

TEST_F(RemoteInputCaptureTest, OneWheelClickScrolls50Pixels) {
    const auto turn = [&](QPoint angle, Qt::KeyboardModifiers modifiers) {
        const QPointF middle = view->rect().center();
        QWheelEvent event(middle, view->mapToGlobal(middle), {}, angle, Qt::NoButton, modifiers,
                          Qt::NoScrollPhase, false);
        QCoreApplication::sendEvent(view, &event);
    };
    turn({0, 120}, {});
    turn({-240, 0}, {});
    turn({-120, 0}, Qt::AltModifier);  // downwards, as Qt reports it while Alt is held
    EXPECT_THAT(sent(), ElementsAre("scroll 0 -50", "scroll 100 0", "scroll 0 50"));
}

TEST_F(RemoteInputCaptureTest, ReleasesKeysAndButtonsWhenTheViewIsLeft) {
    const struct {
        const char* how;
        std::function<void()> leave;
    } cases[] = {{"another control", [&] { other->setFocus(); }},
                 {"another tab", [&] { view->hide(); }},
                 {"end of the session", [&] { session.end(); }}};
    other->setFocusPolicy(Qt::StrongFocus);
    for (const auto& one : cases) {
        view->show();
        view->setFocus();
        page.process_pending_events();
        key(QEvent::KeyPress, KEY_LEFTSHIFT);
        QTest::mousePress(view, Qt::LeftButton, {}, view->rect().center());
        sent();
        one.leave();
        EXPECT_THAT(sent(), ElementsAre("key 1 225", "mouse 2 0")) << one.how;
        QTest::mouseRelease(view, Qt::LeftButton, {}, view->rect().center());
        sent();
    }
}

}  // namespace
}  // namespace quillomar::app::testing
