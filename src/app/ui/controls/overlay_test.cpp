#include <gtest/gtest.h>

#include "app/ui/controls/dialog.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/popover.h"
#include "app/ui/controls/popover_menu.h"
#include "app/ui/controls/text_field.h"
#include "app/ui/testing/test_controls.h"

namespace quillomar::app::testing {
namespace {

constexpr Text kYes{u"Sign out"};
constexpr Text kNo{u"Cancel"};

TEST(PopoverTest, OpensWhereThereIsEnoughSpace) {
    constexpr QSize kWindow(1000, 700);
    // A popover needs 181 pixels below the gap.
    EXPECT_FALSE(popover_position(kWindow, {400, 490, 100, 22}, 200).below);
    EXPECT_TRUE(popover_position(kWindow, {400, 489, 100, 22}, 200).below);

    struct Case {
        int anchor;
        int left;
        int arrow;
    };
    for (const auto& [anchor, left, arrow] : {Case{400, 350, 100}, Case{940, 790, 185}, Case{-40, 10, 15}}) {
        const PopoverPosition place = popover_position(kWindow, {anchor, 100, 100, 22}, 200);
        EXPECT_EQ(place.left, left) << anchor;
        EXPECT_EQ(place.arrow, arrow) << anchor;
    }
}

class PopoverMenuTest : public ::testing::Test {
 protected:
    PopoverMenuTest() {
        QObject::connect(button_, &PopoverMenuButton::chosen, button_,
                         [this](const QVariant& value) { chosen_.push_back(value.value<int>()); });
    }

    PopoverMenuButton* const button_ = new PopoverMenuButton(
        "language", Text(u"Language"), {{10, Text(u"English")}, {20, Text(u"简体中文")}}, 200);
    TestControls page_{{button_}};
    std::vector<int> chosen_;
};

TEST_F(PopoverMenuTest, ReportsOnlyAChangedChoice) {
    EXPECT_EQ(button_->text(), "") << "no option is selected";
    button_->set_current(10);
    EXPECT_EQ(button_->text(), "English");
    page_.click("language");
    page_.click("menu-0");
    EXPECT_TRUE(chosen_.empty());
    page_.click("language");
    page_.click("menu-1");
    EXPECT_EQ(chosen_, std::vector{20});
    EXPECT_EQ(button_->text(), "English") << "the button changes only with set_current()";
    EXPECT_FALSE(page_.findChild<QWidget*>("popover"));
}

TEST_F(PopoverMenuTest, WorksWithTheKeyboardAndRestoresTheFocus) {
    button_->setFocus();
    page_.press(Qt::Key_Space);
    page_.press(Qt::Key_Down);
    page_.press(Qt::Key_Down);
    page_.press(Qt::Key_Return);
    EXPECT_EQ(chosen_, std::vector{20});
    EXPECT_TRUE(button_->hasFocus());
    page_.press(Qt::Key_Space);
    page_.press(Qt::Key_Escape);
    EXPECT_FALSE(page_.findChild<QWidget*>("popover"));
    EXPECT_EQ(chosen_.size(), 1);
}

TEST_F(PopoverMenuTest, ClosesOnAClickOutside) {
    page_.click("language");
    ASSERT_TRUE(page_.findChild<QWidget*>("popover"));
    QTest::mouseClick(page_.findChild<QWidget*>("popover"), Qt::LeftButton, {}, {900, 600});
    page_.process_pending_events();
    EXPECT_FALSE(page_.findChild<QWidget*>("popover"));
    EXPECT_TRUE(chosen_.empty());
}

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
