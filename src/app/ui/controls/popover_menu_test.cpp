#include "app/ui/controls/popover_menu.h"

#include <gtest/gtest.h>

#include "app/ui/testing/test_controls.h"

namespace quillomar::app::testing {
namespace {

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

}  // namespace
}  // namespace quillomar::app::testing
