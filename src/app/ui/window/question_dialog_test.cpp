#include "app/ui/testing/test_window.h"

namespace quillomar::app::testing {
namespace {

TEST(QuestionDialogTest, StaysWhileTheStageIsDeaf) {
    TestWindow test;
    Question question{.title = Words("Sign out?"),
                      .yes = Words("Sign out everywhere"),
                      .no = Words("Cancel"),
                      .deaf_for = std::chrono::hours(1)};
    auto answer = test.app.stage.ask(question);
    test.click("dialog-primary");  // the second half of a double click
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

TEST(QuestionDialogTest, TellsYesFromNo) {
    TestWindow test;
    Question question{.title = Words("Name"), .yes = Words("Save"), .no = Words("Cancel")};
    for (const bool yes : {true, false}) {
        auto answer = test.app.stage.ask(question);
        test.click(yes ? "dialog-primary" : "dialog-secondary");
        EXPECT_EQ(result(answer), yes);
    }
    question.field = Question::Field{.label = Words("Name")};
    auto text = test.app.stage.ask_for_text(question);
    test.click("dialog-primary");
    EXPECT_EQ(result(text), QString()) << "an empty text is an answer";
    text = test.app.stage.ask_for_text(question);
    test.type("question-field", "office");
    test.press(Qt::Key_Return);
    EXPECT_EQ(result(text), "office");
    text = test.app.stage.ask_for_text(question);
    test.press(Qt::Key_Escape);
    EXPECT_FALSE(result(text));
}

}  // namespace
}  // namespace quillomar::app::testing
