#include "app/ui/controls/horizontal_scroll_area.h"

#include <gtest/gtest.h>

#include "app/ui/controls/mac_button.h"
#include "app/ui/testing/test_controls.h"

namespace quillomar::app::testing {
namespace {

TEST(HorizontalScrollAreaTest, ScrollsToControlsBeyondTheEdge) {
    std::vector<LayoutItem> buttons;
    for (const char* const name : {"one", "two", "three"})
        buttons.push_back(new MacButton(name, Text(u"Connect")));
    TestControls page({new HorizontalScrollArea(make_widget(row(buttons)))}, {200, 200});
    const auto is_seen = [&](const char* name) {
        const auto* const button = page.findChild<QWidget*>(name);
        return button->visibleRegion().boundingRect() == button->rect();
    };
    EXPECT_FALSE(is_seen("three"));
    auto* const first = page.findChild<QWidget*>("one");
    QWheelEvent turn({5, 5}, first->mapToGlobal(QPointF(5, 5)), {}, {0, -120}, Qt::NoButton, Qt::NoModifier,
                     Qt::NoScrollPhase, false);
    for (int i = 0; i < 2; ++i)
        QCoreApplication::sendEvent(page.findChild<HorizontalScrollArea*>()->viewport(), &turn);
    EXPECT_TRUE(is_seen("three"));
    first->setFocus(Qt::TabFocusReason);
    EXPECT_TRUE(is_seen("one"));
}

}  // namespace
}  // namespace quillomar::app::testing
