#include "app/ui/controls/layout.h"

#include <gtest/gtest.h>

#include <cmath>

#include "app/ui/controls/label.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/window_class.h"
#include "app/ui/testing/test_controls.h"

namespace quillomar::app::testing {
namespace {

TEST(WindowClassTest, DependsOnTheWidth) {
    using enum QuillomarWindowClass;
    for (const auto& [width, expected] : {std::pair{599.0, Phone},
                                          {600.0, Tablet},
                                          {959.0, Tablet},
                                          {960.0, Desktop},
                                          {std::nan(""), Desktop}})
        EXPECT_EQ(window_class_for_width(width), expected) << width;
}

TEST(LayoutTest, HiddenWidgetHasNoGap) {
    auto* const first = new Label(Text(u"first"));
    auto* const second = new Label("second");
    auto* const third = new Label(Text(u"third"));
    TestControls page({first, 10, second, 30, third});
    second->hide();
    page.process_pending_events();
    EXPECT_EQ(third->y(), first->geometry().bottom() + 1 + 30);
    second->show();
    page.process_pending_events();
    EXPECT_EQ(third->y(), first->geometry().bottom() + 1 + 30) << "an empty label takes no space";
    second->set_text(Text(u"second"));
    page.process_pending_events();
    EXPECT_EQ(third->y(), first->geometry().bottom() + 1 + 10 + second->height() + 30);
}

TEST(LayoutTest, ButtonFitsItsTextUnlessItIsStretched) {
    auto* const button = new MacButton("button", Text(u"Connect"));
    auto* const wide = new MacButton("wide", Text(u"Connect"));
    const TestControls page({button, row({stretched(wide)})}, {300, 300});
    EXPECT_EQ(button->geometry(), QRect(QPoint(20, 20), button->sizeHint()));
    EXPECT_EQ(wide->width(), 260);
}

TEST(LayoutTest, LabelWrapsLongText) {
    constexpr Text kLong{
        u"It cannot be renewed early; after it expires, request it again in the Trust Center."};
    auto* const text = new Label(kLong);
    auto* const after = new Label(Text(u"after"));
    TestControls page({text, after}, {300, 300});
    EXPECT_EQ(text->height(), text->heightForWidth(260));
    EXPECT_GT(text->height(), 2 * after->height());
    text->set_lines(1);
    page.process_pending_events();
    EXPECT_EQ(text->height(), after->height());
}

}  // namespace
}  // namespace quillomar::app::testing
