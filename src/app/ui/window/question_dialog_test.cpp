#include "app/ui/testing/test_window.h"

namespace quillomar::app::testing {
namespace {

TEST(QuestionDialogTest, IgnoresConfirmationsRightAfterOpening) {
    TestWindow test;
    Question question{.title = LocalizedText("Sign out?"),
                      .yes = LocalizedText("Sign out everywhere"),
                      .no = LocalizedText("Cancel"),
                      .ignore_clicks_for = std::chrono::hours(1)};
    auto answer = test.app.navigator.ask(question);
    test.click("dialog-primary");  // second half of a double click
    EXPECT_FALSE(answer.isFinished());
    test.click("dialog-secondary");
    EXPECT_FALSE(result(answer));

    question.ignore_clicks_for = std::chrono::milliseconds(1);
    answer = test.app.navigator.ask(question);
    wait_until([&] { return !test.app.navigator.ignores_clicks(); });
    test.click("dialog-primary");
    EXPECT_TRUE(result(answer));
    EXPECT_FALSE(test.app.navigator.question());
}

TEST(QuestionDialogTest, CanBeAnsweredWithMouseAndKeyboard) {
    TestWindow test;
    Question question{
        .title = LocalizedText("Name"), .yes = LocalizedText("Save"), .no = LocalizedText("Cancel")};
    for (const bool yes : {true, false}) {
        auto answer = test.app.navigator.ask(question);
        test.click(yes ? "dialog-primary" : "dialog-secondary");
        EXPECT_EQ(result(answer), yes);
    }
    for (const bool yes : {true, false}) {
        auto answer = test.app.navigator.ask(question);
        test.process_pending_events();
        test.press(yes ? Qt::Key_Return : Qt::Key_Escape);
        EXPECT_EQ(result(answer), yes);
    }
}

}  // namespace
}  // namespace quillomar::app::testing
