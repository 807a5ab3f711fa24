#include "app/ui/controls/dialog.h"

#include <gtest/gtest.h>

#include "app/ui/controls/label.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/text_field.h"
#include "app/ui/testing/test_controls.h"

namespace quillomar::app::testing {
namespace {

constexpr Text kYes{u"Sign out"};
constexpr Text kNo{u"Cancel"};

class DialogTest : public ::testing::Test {
 protected:
    QFuture<QVariant> show(AppDialog dialog) {
        dialog.title = Text(u"Sign out of Quillomar?");
        dialog.primary.label = kYes;
        QFuture<QVariant> answer = show_app_dialog(&page_, std::move(dialog));
        page_.process_pending_events();
        return answer;
    }
    void click_outside() {
        QTest::mouseClick(page_.findChild<QWidget*>("dialog"), Qt::LeftButton, {}, {5, 5});
        page_.process_pending_events();
    }

    TestControls page_{{new MacButton("below", kYes)}};
};

TEST_F(DialogTest, ReturnsWhichButtonWasClicked) {
    auto answer = show({.secondary = DialogAction{.label = kNo}});
    page_.click("dialog-primary");
    EXPECT_EQ(result(answer), true);
    answer = show({.secondary = DialogAction{.label = kNo}});
    page_.click("dialog-secondary");
    EXPECT_EQ(result(answer), false);
    EXPECT_FALSE(page_.findChild<QWidget*>("dialog"));
}

TEST_F(DialogTest, ReturnKeyDoesntConfirmDangerousActions) {
    auto answer = show({});
    page_.press(Qt::Key_Return);
    EXPECT_EQ(result(answer), true);

    answer = show({.secondary = DialogAction{.label = kNo}, .enter_activates_primary = false});
    page_.press(Qt::Key_Enter);
    page_.press(Qt::Key_Tab);
    page_.press(Qt::Key_Tab);
    EXPECT_TRUE(page_.findChild<QWidget*>("dialog-primary")->hasFocus());
    page_.press(Qt::Key_Return);
    EXPECT_FALSE(answer.isFinished());
    page_.press(Qt::Key_Escape);
    EXPECT_EQ(result(answer), false);
}

TEST_F(DialogTest, ClosesWithoutAnAnswerOnlyIfDismissible) {
    auto answer = show({});
    EXPECT_FALSE(page_.findChild<QWidget*>("dialog-secondary"));
    page_.press(Qt::Key_Escape);
    EXPECT_FALSE(result(answer).isValid());

    answer = show({.secondary = DialogAction{.label = kNo}});
    click_outside();
    EXPECT_FALSE(result(answer).isValid());

    answer = show({.dismissible = false});
    page_.press(Qt::Key_Escape);
    click_outside();
    EXPECT_FALSE(answer.isFinished());
}

TEST_F(DialogTest, EscapeCancelsWhereAClickOutsideDoesnt) {
    const auto answer = show({.secondary = DialogAction{.label = kNo}, .dismissible = false});
    click_outside();
    EXPECT_FALSE(answer.isFinished());
    page_.press(Qt::Key_Escape);
    EXPECT_EQ(result(answer), false);

    const auto other = show({.secondary = DialogAction{.label = kNo, .run = [] {}}, .dismissible = false});
    page_.press(Qt::Key_Escape);
    EXPECT_FALSE(other.isFinished());
}

TEST_F(DialogTest, ClosesWithThePageThatHasOpenedIt) {
    auto* const opener = new QWidget(&page_);
    show_app_dialog(opener, {.title = kYes, .primary = {.label = kYes}});
    delete opener;
    page_.process_pending_events();
    EXPECT_FALSE(page_.findChild<QWidget*>("dialog"));
}

TEST_F(DialogTest, HandlerCanKeepItOpen) {
    auto* const field = new MacTextField("name");
    const auto run = [field] {
        if (!field->text().isEmpty()) close_overlay(field, field->text());
    };
    const auto answer = show({.content = field, .primary = {.run = run}});
    EXPECT_TRUE(field->hasFocus());
    page_.press(Qt::Key_Return);
    EXPECT_FALSE(answer.isFinished());
    QTest::keyClicks(field, "Ada");
    page_.press(Qt::Key_Return);
    EXPECT_EQ(result(answer), "Ada");
}

TEST_F(DialogTest, ReturnKeyLeadsToEmptyFieldsFirst) {
    const std::array fields{new MacTextField("first"), new MacTextField("second"), new MacTextField("third")};
    const auto answer = show({.content = make_widget(column({fields[0], fields[1], fields[2]}))});
    const auto fill_in = [&](int field) {
        QTest::keyClicks(fields[field], "text");
        page_.press(Qt::Key_Return);
    };
    fill_in(0);
    EXPECT_TRUE(fields[1]->hasFocus());
    fields[2]->setFocus();
    fill_in(2);
    ASSERT_FALSE(answer.isFinished());
    EXPECT_TRUE(fields[1]->hasFocus()) << "it was skipped";
    fill_in(1);
    EXPECT_EQ(result(answer), true);
}

TEST_F(DialogTest, ReceivesKeysEvenIfItsFieldIsHidden) {
    auto* const content = new QWidget;
    content->setLayout(column({new MacTextField("hidden")}));
    content->findChild<QWidget*>("hidden")->hide();
    const auto answer = show({.content = content});
    page_.press(Qt::Key_Return);
    EXPECT_EQ(result(answer), true);
}

TEST_F(DialogTest, KeepsTheFocusInside) {
    page_.findChild<QWidget*>("below")->setFocus();
    show({.secondary = DialogAction{.label = kNo}});
    for (const char* const name : {"dialog-secondary", "dialog-primary", "dialog-secondary"}) {
        page_.press(Qt::Key_Tab);
        EXPECT_EQ(page_.focusWidget()->objectName(), name);
    }
    page_.press(Qt::Key_Escape);
    EXPECT_EQ(page_.focusWidget()->objectName(), "below");
}

TEST_F(DialogTest, FocusRingFollowsAControlThatMoves) {
    auto* const text = new Label("text");
    auto* const field = new MacTextField("name");
    show({.content = make_widget(column({text, 12, new FormFieldFrame(field)}))});
    const auto has_focus_ring = [&] {
        const QRect light = QRect(field->mapTo(&page_, QPoint()), field->size()).adjusted(-3, -3, 3, 3);
        return std::ranges::any_of(page_.findChildren<QWidget*>(), [&](const QWidget* widget) {
            return widget->isVisible() && QRect(widget->mapTo(&page_, QPoint()), widget->size()) == light;
        });
    };
    EXPECT_TRUE(has_focus_ring());
    text->set_text(Text(u"Open remote sessions end, and this computer forgets the login."));
    page_.process_pending_events();
    EXPECT_TRUE(has_focus_ring());
}

TEST_F(DialogTest, GrowsWithItsContent) {
    auto* const text = new Label("text");
    show({.content = text});
    const int empty = text->window()->findChild<QWidget*>("dialog-primary")->parentWidget()->height();
    text->set_text(Text(
        u"Open remote sessions end, and this computer forgets the login. Your devices stay registered."));
    page_.process_pending_events();
    EXPECT_GE(text->window()->findChild<QWidget*>("dialog-primary")->parentWidget()->height(), empty + 30);
    EXPECT_EQ(text->visibleRegion().boundingRect().height(), text->height())
        << "the whole text must be visible";
}

}  // namespace
}  // namespace quillomar::app::testing
