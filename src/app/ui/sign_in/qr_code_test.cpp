#include "app/ui/sign_in/qr_code.h"

#include <gtest/gtest.h>

namespace quillomar::app::testing {
namespace {

TEST(QrCodeTest, IsHiddenIfTheTextIsTooLong) {
    QWidget page;
    auto* const code = new QrCode("code");
    code->setParent(&page);
    code->set_text(QString(3000, u'a'));
    EXPECT_TRUE(code->isHidden());
    code->set_text("otpauth://totp/Quillomar");
    EXPECT_FALSE(code->isHidden());
}

}  // namespace
}  // namespace quillomar::app::testing
