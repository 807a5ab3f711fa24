#pragma once

#include <gtest/gtest.h>

#include "app/core/app/app.h"
#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"
#include "app/core/testing/test_clipboard.h"
#include "app/ui/window/main_window.h"

namespace quillomar::app::testing {

/// The app in its real window, on the offscreen platform, with a library that answers what the test says.
///
///     TestWindow test;
///     test.library.answer<call::account_load_session>({});
///     test.app.start.run();
///     test.click("connect-sign-in");
///     test.save_pictures("sign-in");
class TestWindow {
 public:
    explicit TestWindow(QSize size = {1280, 832});

    /// The visible widget of this name; the test fails at once when there is none within five seconds.
    template <typename T = QWidget>
    T* find(const char* name) {
        T* found = nullptr;
        wait_until([&] {
            for (T* const each : window.findChildren<T*>(name))
                if (each->isVisible()) found = each;
            return found != nullptr;
        });
        if (!found) qFatal("Nothing that can be seen is called %s", name);
        return found;
    }
    bool shows(const char* name);
    void click(const char* name);
    /// In place of what the field holds.
    void type(const char* name, const QString& text);
    void press(int key);
    /// Until everything has its place and its words.
    void settle();

    /// With QUILLOMAR_PICTURES=FOLDER: the window in both themes and three languages. All that can be seen
    /// has to be of use to those who have no pointer, or don't see it.
    void save_pictures(const QString& name);

    TestClipboard clipboard;
    FakeLibrary library;
    App app{library};
    MainWindow window{app};
    /// Off, because tests open pages themselves and then type at once.
    TypingGuard& typing_guard = *window.findChild<TypingGuard*>();

 private:
    void expect_use_without_pointer_or_sight() const;
};

}  // namespace quillomar::app::testing
