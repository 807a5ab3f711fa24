#include "app/ui/controls/text_field.h"

#include <gtest/gtest.h>

#include "app/ui/controls/mac_button.h"
#include "app/ui/testing/test_controls.h"

namespace quillomar::app::testing {
namespace {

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
    TestControls page({first, second, new MacButton("save", Text(u"Save"))});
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

}  // namespace
}  // namespace quillomar::app::testing
