#include "app/ui/controls/tooltip.h"

#include <gtest/gtest.h>

#include <QHelpEvent>

#include "app/ui/controls/mac_button.h"
#include "app/ui/testing/test_controls.h"

namespace quillomar::app::testing {
namespace {

TEST(TooltipTest, ClosesWhenItsControlMoves) {
    auto* const button = new MacButton("button", Text(u"Connect"));
    TestControls page({button});
    set_tooltip(button);
    QHelpEvent hover_event(QEvent::ToolTip, {}, {});
    QCoreApplication::sendEvent(button, &hover_event);
    EXPECT_TRUE(page.findChild<QWidget*>("tip"));
    button->move(100, 100);
    page.process_pending_events();
    EXPECT_FALSE(page.findChild<QWidget*>("tip"));
}

}  // namespace
}  // namespace quillomar::app::testing
