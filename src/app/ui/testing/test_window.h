#pragma once

#include <gtest/gtest.h>

#include "app/core/app/app.h"
#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"
#include "app/core/testing/test_clipboard.h"
#include "app/ui/window/main_window.h"

namespace quillomar::app::testing {

/// The app in its real window, on Qt's offscreen platform. The test determines what the client library
/// returns.
///
///     TestWindow test;
///     test.library.answer<call::account_load_session>({});
///     test.app.start.run();
///     test.click("connect-sign-in");
///     test.save_screenshots("sign-in");
class TestWindow {
 public:
    explicit TestWindow(QSize size = {1280, 832});

    /// Returns the visible widget with this name. Waits until there is one, and ends the test if none
    /// appears.
    template <typename T = QWidget>
    T* find(const char* name) {
        T* found = nullptr;
        wait_until([&] {
            for (T* const each : window.findChildren<T*>(name))
                if (each->isVisible()) found = each;
            return found != nullptr;
        });
        if (!found) qFatal("No visible widget is named %s", name);
        return found;
    }
    bool shows(const char* name);
    void click(const char* name);
    /// Replaces the field's text.
    void type(const char* name, const QString& text);
    void press(int key);
    /// Processes events until the layout and all texts are up to date.
    void process_pending_events();

    /// If QUILLOMAR_PICTURES is set to a folder, saves screenshots of the window there, in both themes and
    /// three languages. Always checks that the visible controls can be used with the keyboard and a screen
    /// reader.
    void save_screenshots(const QString& name);

    TestClipboard clipboard;
    FakeLibrary library;
    App app{library};
    MainWindow window{app};
    /// Disabled, because tests type immediately after they have opened a page.
    TypingGuard& typing_guard = *window.findChild<TypingGuard*>();

 private:
    void expect_accessible() const;
};

}  // namespace quillomar::app::testing
