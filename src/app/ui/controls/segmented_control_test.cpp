#include "app/ui/controls/segmented_control.h"

#include <gtest/gtest.h>

#include "app/ui/testing/test_controls.h"

namespace quillomar::app::testing {
namespace {

TEST(SegmentedControlTest, WorksWithPointerAndArrowKeys) {
    auto* const control = new SegmentedControl(
        "tabs", Text(u"Devices"), {{10, Text(u"All")}, {20, Text(u"Mine")}, {30, Text(u"Favourites")}});
    TestControls page({control});
    std::vector<int> chosen;
    QObject::connect(control, &SegmentedControl::chosen, control,
                     [&](const QVariant& value) { chosen.push_back(value.value<int>()); });
    control->setFocus();
    page.press(Qt::Key_Right);
    EXPECT_TRUE(chosen.empty()) << "no option is selected";

    control->set_current(20);
    page.press(Qt::Key_Right);
    page.press(Qt::Key_Left);
    page.click("tabs-1");
    EXPECT_EQ(chosen, (std::vector{30, 10, 20})) << "a click on the selected option is reported, too";

    control->set_current(30);
    page.press(Qt::Key_Right);
    control->set_current(10);
    page.press(Qt::Key_Left);
    EXPECT_EQ(chosen.size(), 3) << "the arrow keys stop at the first and last option";
}

}  // namespace
}  // namespace quillomar::app::testing
