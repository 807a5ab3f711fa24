#include "app/ui/controls/mac_button.h"

#include <gtest/gtest.h>

#include <QAccessible>
#include <QSignalSpy>

#include "app/ui/testing/test_controls.h"

namespace quillomar::app::testing {
namespace {

constexpr Text kConnect{u"Connect", u"连接", u"連線"};

TEST(MacButtonTest, IgnoresClicksWhileItIsBusy) {
    auto* const button = new MacButton("button", kConnect);
    TestControls page({button});
    QSignalSpy clicks(button, &MacButton::clicked);
    page.click("button");
    EXPECT_EQ(clicks.size(), 1);

    button->set_busy(true);
    page.click("button");
    EXPECT_EQ(clicks.size(), 1);
    EXPECT_EQ(button->cursor().shape(), Qt::ArrowCursor);

    button->set_ready(false);
    button->set_busy(false);
    EXPECT_FALSE(button->isEnabled()) << "the button was disabled while it was busy";
}

TEST(MacButtonTest, GetsTheFocusBackAfterBeingBusy) {
    auto* const button = new MacButton("button", kConnect);
    TestControls page({button, new MacButton("next", kConnect)});
    button->setFocus();
    button->set_busy(true);
    page.process_pending_events();
    EXPECT_FALSE(page.findChild<QWidget*>("next")->hasFocus())
        << "otherwise the Return key would press the next button";
    button->set_busy(false);
    EXPECT_TRUE(button->hasFocus());
}

TEST(MacButtonTest, FollowsALanguageChange) {
    auto* const button = new MacButton("button", kConnect);
    TestControls page({button});
    set_language(Language::TraditionalChinese);
    QEvent changed(QEvent::LanguageChange);
    QCoreApplication::sendEvent(&page, &changed);
    EXPECT_EQ(button->text(), "連線");
}

TEST(MacButtonTest, AmpersandIsPartOfTheText) {
    auto* const button = new MacButton("button", LocalizedText(QString("R&D")));
    const TestControls page({button});
    EXPECT_EQ(QAccessible::queryAccessibleInterface(button)->text(QAccessible::Name), "R&D");
    EXPECT_TRUE(button->shortcut().isEmpty()) << "Alt+D must not press it";
}

TEST(MacButtonTest, ShowsAFocusRingOnlyForTheKeyboard) {
    auto* const button = new MacButton("button", kConnect);
    TestControls page({button});
    QSignalSpy clicks(button, &MacButton::clicked);
    const int children = static_cast<int>(page.children().size());
    page.click("button");
    EXPECT_EQ(page.children().size(), children);
    page.press(Qt::Key_Tab);
    EXPECT_EQ(page.children().size(), children + 1) << "the focus ring is a separate widget";
    page.press(Qt::Key_Return);
    page.press(Qt::Key_Space);
    EXPECT_EQ(clicks.size(), 3);
    page.setFocus();
    page.process_pending_events();
    EXPECT_EQ(page.children().size(), children);
}

}  // namespace
}  // namespace quillomar::app::testing
