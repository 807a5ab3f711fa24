#include "app/ui/controls/app_switch.h"

#include <gtest/gtest.h>

#include <QSignalSpy>

#include "app/ui/testing/test_controls.h"

namespace quillomar::app::testing {
namespace {

TEST(AppSwitchTest, RequestsAChangeInsteadOfMakingIt) {
    auto* const control = new AppSwitch("switch", Text(u"Connect"));
    TestControls page({control});
    QSignalSpy toggle_requested(control, &AppSwitch::toggle_requested);
    page.click("switch");
    ASSERT_EQ(toggle_requested.size(), 1);
    EXPECT_EQ(toggle_requested[0][0], true);
    EXPECT_FALSE(control->on());
    control->set_on(true);
    page.click("switch");
    EXPECT_EQ(toggle_requested[1][0], false);
    EXPECT_TRUE(control->on());
}

}  // namespace
}  // namespace quillomar::app::testing
