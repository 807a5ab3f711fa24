#include "app/ui/sign_in/account_console_page.h"

#include "app/ui/testing/test_window.h"

namespace quillomar::app::testing {
namespace {

TEST(AccountConsolePageTest, HasOneColumnInANarrowWindow) {
    TestWindow test{{700, 800}};
    test.app.navigator.show(Page::SignIn);
    test.process_pending_events();
    test.save_screenshots("sign-in-narrow");
    const auto place = [&](const char* name) { return test.find(name)->mapTo(&test.window, QPoint(0, 0)); };
    EXPECT_LT(place("console-card").y(), place("email-field").y() - 100);
    test.window.resize(960, 800);
    test.process_pending_events();
    EXPECT_LT(place("console-card").x() + 440, place("email-field").x());
}

}  // namespace
}  // namespace quillomar::app::testing
