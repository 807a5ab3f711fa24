#include "app/ui/start/start_page.h"

#include "app/ui/testing/test_window.h"

namespace quillomar::app::testing {
namespace {

TEST(StartPageTest, ShowsTheErrorAndRetries) {
    TestWindow test;
    EXPECT_FALSE(test.shows("start-retry"));

    test.library.answer<call::account_load_session>(
        {.error = {{{}, "bridge_call_failed", "no such library"}}});
    test.app.start.run();
    test.find("start-retry");
    EXPECT_EQ(test.find<Label>("start-details")->text(), "no such library");
    test.save_screenshots("start-failed");

    EXPECT_FALSE(test.shows("start-continue"));

    test.library.answer<call::account_load_session>({});
    test.click("start-retry");
    EXPECT_TRUE(wait_until([&] { return test.app.navigator.pages() == std::vector{Page::Connect}; }));
}

TEST(StartPageTest, ContinuesWithoutAnUnreadableLogin) {
    TestWindow test;
    test.library.answer<call::account_load_session>(
        {.error = {{{}, "session_store_inaccessible", "unknown envelope version 3"}}});
    test.app.start.run();
    test.find("start-continue");
    test.click("start-continue");
    EXPECT_TRUE(wait_until([&] { return test.app.navigator.pages() == std::vector{Page::Connect}; }));
}

}  // namespace
}  // namespace quillomar::app::testing
