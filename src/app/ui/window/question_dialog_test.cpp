#include "app/ui/testing/test_window.h"

namespace quillomar::app::testing {
namespace {

TEST(QuestionDialogTest, IgnoresConfirmationsRightAfterOpening) {
    TestWindow test;
    Question question{.title = Words("Sign out?"),
                      .yes = Words("Sign out everywhere"),
                      .no = Words("Cancel"),
                      .deaf_for = std::chrono::hours(1)};
    auto answer = test.app.stage.ask(question);
    test.click("dialog-primary");  // second half of a double click
    EXPECT_FALSE(answer.isFinished());
    test.click("dialog-secondary");
    EXPECT_FALSE(result(answer));

    question.deaf_for = std::chrono::milliseconds(1);
    answer = test.app.stage.ask(question);
    wait_until([&] { return !test.app.stage.is_deaf(); });
    test.click("dialog-primary");
    EXPECT_TRUE(result(answer));
    EXPECT_FALSE(test.app.stage.question());
}

TEST(QuestionDialogTest, ReturnsTheAnswerOrTheText) {
    TestWindow test;
    Question question{.title = Words("Name"), .yes = Words("Save"), .no = Words("Cancel")};
    for (const bool yes : {true, false}) {
        auto answer = test.app.stage.ask(question);
        test.click(yes ? "dialog-primary" : "dialog-secondary");
        EXPECT_EQ(result(answer), yes);
    }
    for (const bool yes : {true, false}) {
        auto answer = test.app.stage.ask(question);
        test.settle();
        test.press(yes ? Qt::Key_Return : Qt::Key_Escape);
        EXPECT_EQ(result(answer), yes);
    }
}

}  // namespace
}  // namespace quillomar::app::testing
