#include <gtest/gtest.h>

#include <QHelpEvent>
#include <QSignalSpy>

#include "app/ui/controls/app_switch.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/copy_button.h"
#include "app/ui/controls/horizontal_scroll_area.h"
#include "app/ui/controls/list_row.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/segmented_control.h"
#include "app/ui/controls/selectable_text.h"
#include "app/ui/controls/text_field.h"
#include "app/ui/controls/tooltip.h"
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

TEST(AppSwitchTest, RequestsAChangeInsteadOfMakingIt) {
    auto* const control = new AppSwitch("switch", kConnect);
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

TEST(HorizontalScrollAreaTest, ScrollsToControlsBeyondTheEdge) {
    std::vector<LayoutItem> buttons;
    for (const char* const name : {"one", "two", "three"}) buttons.push_back(new MacButton(name, kConnect));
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

TEST(MacTextFieldTest, HasAMenuToCopyAndPaste) {
    auto* const field = new MacTextField("field");
    TestControls page({field});
    field->setText("384 192");
    field->setFocus();
    field->setSelection(0, 3);
    const auto choose = [&](const char* entry) {
        QContextMenuEvent event(QContextMenuEvent::Mouse, {5, 5}, {5, 5});
        QCoreApplication::sendEvent(field, &event);
        page.process_pending_events();
        page.click(entry);
    };
    choose("menu-1");  // Copy
    EXPECT_EQ(copied_text(), "384");
    field->setCursorPosition(7);
    choose("menu-0");  // Paste is the first entry, because nothing is selected
    EXPECT_EQ(field->text(), "384 192384");

    QTest::keySequence(field, QKeySequence::SelectAll);
    QTest::keySequence(field, QKeySequence::Cut);
    EXPECT_EQ(field->text(), "");
    QTest::keySequence(field, QKeySequence::Paste);
    EXPECT_EQ(field->text(), "384 192384");
}

TEST(SelectableTextTest, IsCopiedByShortcutAndByMenu) {
    auto* const text = new SelectableText("details", kConnect, kMono, "one\ntwo");
    TestControls page({text});
    QTest::keySequence(text, QKeySequence::SelectAll);
    QTest::keySequence(text, QKeySequence::Copy);
    EXPECT_EQ(copied_text(), "one\ntwo");

    copy_text({});
    QContextMenuEvent event(QContextMenuEvent::Mouse, {5, 5}, text->mapToGlobal(QPoint(5, 5)));
    QCoreApplication::sendEvent(text->viewport(), &event);
    page.process_pending_events();
    page.click("menu-0");
    EXPECT_EQ(copied_text(), "one\ntwo");
}

TEST(PasswordFieldTest, EyeButtonShowsThePassword) {
    auto* const field = new PasswordField("password");
    TestControls page({field});
    EXPECT_EQ(field->echoMode(), QLineEdit::Password);
    page.click("password-eye");
    EXPECT_EQ(field->echoMode(), QLineEdit::Normal);
    page.click("password-eye");
    EXPECT_EQ(field->echoMode(), QLineEdit::Password);
}

TEST(PasswordFieldTest, TabReachesTheNextFieldBeforeTheEyeButtons) {
    auto *const first = new PasswordField("first"), *const second = new PasswordField("second");
    TestControls page({first, second, new MacButton("save", kConnect)});
    set_password_tab_order({first, second});
    first->setFocus();
    QStringList order;
    for (int i = 0; i < 4; ++i) {
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
        order += QApplication::focusWidget()->objectName();
    }
    EXPECT_EQ(order, QStringList({"second", "first-eye", "second-eye", "save"}));
}

TEST(SixDigitsTest, AcceptPastedCodesInAnyFormat) {
    auto* const field = new MacTextField("code");
    accept_only_six_digits(field);
    TestControls page({field});
    for (const char* const pasted : {"123 456", "123-456", " 123456\r\n", "Code: 123456.", "１２３４５６"}) {
        copy_text(pasted);
        field->selectAll();
        QTest::keySequence(field, QKeySequence::Paste);
        EXPECT_EQ(field->text(), "123456") << pasted;
    }
}

TEST(FormFieldFrameTest, ShowsTheError) {
    auto* const field = new MacTextField("name");
    field->set_error(Text(u"This name is taken"));
    auto* const frame = new FormFieldFrame(field, Text(u"Name"));
    TestControls page({frame});
    const int with_error = frame->height();
    EXPECT_EQ(field->accessibleDescription(), "This name is taken");
    field->set_error({});
    page.process_pending_events();
    EXPECT_LT(frame->height(), with_error);
}

TEST(CopyableValueRowTest, CopiesAndConfirmsItBriefly) {
    TestControls page({new CopyableValueRow("key", Text(u"Key"), "9c1b20fe")});
    auto* const button = page.findChild<CopyIconButton*>("key-copy");
    page.click("key-copy");
    EXPECT_EQ(copied_text(), "9c1b20fe");
    EXPECT_EQ(button->text(), "Copied");
    EXPECT_FALSE(button->isEnabled());
    EXPECT_TRUE(wait_until([&] { return button->isEnabled(); }));
    EXPECT_EQ(button->text(), "Copy");
}

TEST(MacListRowTest, IsClickableOnlyIfItHasAnAction) {
    auto* const quiet = new MacListRow("quiet", kConnect);
    auto* const row = new MacListRow("row", kConnect, nullptr, nullptr, MacListRow::RowAction::Press);
    TestControls page({new GroupedSection(Text(u"Account"), {quiet, row})});
    QSignalSpy quiet_clicks(quiet, &MacListRow::clicked);
    QSignalSpy clicks(row, &MacListRow::clicked);
    page.click("quiet");
    page.click("row");
    EXPECT_EQ(quiet_clicks.size(), 0);
    EXPECT_EQ(clicks.size(), 1);
}

TEST(TooltipTest, ClosesWhenItsControlMoves) {
    auto* const button = new MacButton("button", kConnect);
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
