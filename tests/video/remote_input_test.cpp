#include <gmock/gmock.h>

#include <QApplication>
#include <future>

#include "app/core/common/client_library.h"
#include "app/shell/key_store.h"
#include "app/ui/session/remote_input_capture.h"
#include "base/testing/last_threads.h"
#include "controller.h"
#include "platform/clipboard.h"

// After all other headers, because the macros of X would break them.
#include "fixture.h"

#include <X11/extensions/XTest.h>
#include <X11/keysym.h>

namespace quillomar::app {
namespace {

using ::testing::ElementsAre;

/// A user who controls a host from another computer, on which the host's screen is shown in a window.
class RemoteInputTest : public e2e::HostTest {
 protected:
    static std::unique_ptr<platform::Clipboard> clipboard_of(const std::string& display) {
        quillomar::testing::ScopedEnvironment environment;
        environment.set("DISPLAY", display);
        return platform::open_clipboard().value();
    }

    /// Calls `ask` for the host's desktop, while the app's event loop runs.
    template <typename Ask>
    static auto on_host(Ask ask) {
        auto answer = std::async(std::launch::async, ask);
        testing::wait_until([&] { return answer.wait_for(0s) == std::future_status::ready; });
        return answer.get();
    }
};

TEST_F(RemoteInputTest, UserInputReachesTheHost) {
    const std::string there = qgetenv("DISPLAY").toStdString();
    const quillomar::testing::VirtualDisplay display("800x600x24");
    const std::string here = qgetenv("DISPLAY").toStdString();
    int count = 1;
    char name[] = "app";
    char* arguments[] = {name, nullptr};
    quillomar::testing::wait_for_last_threads_at_exit();
    // libdbus and Qt's use of it leak some memory, which would fail the test.
    qputenv("DBUS_SESSION_BUS_ADDRESS", "disabled:");
    qputenv("QT_NO_XDG_DESKTOP_PORTAL", "1");
    qputenv("QT_SCALE_FACTOR", "1.25");
    const QApplication application(count, arguments);
    shell::log_key_protection();  // as in the app; also makes the linker include its key store

    ClientLibrary library(CLIENT_LIBRARY);
    Navigator navigator;
    TransmitResolutionStore transmit_resolution;
    const std::int64_t number = testing::connect(library, host_id, address);
    RemoteSession session(library, navigator, transmit_resolution,
                          {.session = number, .label = "host", .target = ""},
                          [] { return QtFuture::makeReadyFuture(false); });
    QWidget app_window;
    app_window.setWindowFlag(Qt::FramelessWindowHint);
    app_window.setGeometry(0, 0, kWidth * 4 / 5, kHeight * 4 / 5);  // a pixel for each pixel of the host
    RemoteVideoView view(session);
    new RemoteInputCapture(&view, session);
    view.setParent(&app_window);
    view.setGeometry(app_window.rect());
    view.setFocus();
    app_window.show();
    app_window.activateWindow();
    ASSERT_TRUE(testing::wait_until([&] { return view.hasFocus() && session.frame(); }));

    ::Display* const input_display = XOpenDisplay(nullptr);
    const auto key = [&](KeySym symbol, bool down) {
        XTestFakeKeyEvent(input_display, XKeysymToKeycode(input_display, symbol), down, CurrentTime);
        XFlush(input_display);
    };
    const auto button = [&](unsigned which, bool down) {
        XTestFakeButtonEvent(input_display, which, down, CurrentTime);
        XFlush(input_display);
    };
    const auto move = [&](int x, int y) { XTestFakeMotionEvent(input_display, 0, x, y, CurrentTime); };

    for (const auto& [symbol, shifted] : {std::pair(XK_h, true), {XK_i, false}, {XK_1, true}}) {
        if (shifted) key(XK_Shift_L, true);
        key(symbol, true);
        key(symbol, false);
        if (shifted) key(XK_Shift_L, false);
    }
    EXPECT_EQ(on_host([&] { return window->typed(3); }), "Hi!");
    on_host([&] { return window->events(10); });

    move(100, 120);
    button(1, true);
    move(303, 202);
    button(1, false);
    EXPECT_THAT(on_host([&] { return window->events(2); }), ElementsAre("+1", "-1"));
    EXPECT_EQ(std::pair(window->pointer_x(), window->pointer_y()), std::pair(303, 202));

    // Qt would convert the event to horizontal scrolling while Alt is held.
    key(XK_Alt_L, true);
    button(5, true);
    button(5, false);
    EXPECT_THAT(on_host([&] { return window->events(3); }), ElementsAre("k+64", "+5", "-5"));
    view.clearFocus();
    EXPECT_THAT(on_host([&] { return window->events(3); }), ElementsAre("k+98", "k-98", "k-64"));

    const auto clipboard_here = clipboard_of(here), clipboard_there = clipboard_of(there);
    clipboard_here->set_text("from here");
    EXPECT_TRUE(testing::wait_until([&] { return clipboard_there->text() == "from here"; }));
    clipboard_there->set_text("from there");
    EXPECT_TRUE(testing::wait_until([&] { return clipboard_here->text() == "from there"; }));

    session.end();
    testing::result(library.ask<call::session_disconnect>(number));
    XCloseDisplay(input_display);
}

}  // namespace
}  // namespace quillomar::app
