#include "app/ui/sign_in/login_dialog.h"

#include "app/ui/testing/test_window.h"

namespace quillomar::app::testing {
namespace {

bridge::AccountTotpChallengeResult challenge(bridge::TotpLoginState state) {
    return {.challenge = {{.state = state, .token_type = "totp", .access_token = "for-the-code"}}};
}

struct LoginDialogTest : ::testing::Test {
    LoginDialogTest() {
        test.app.stage.show(Page::SignIn);
        test.settle();
    }
    void enter_password() {
        test.type("email-field", " ada@example.com ");
        test.type("password-field", " secret ");
        test.press(Qt::Key_Return);
    }

    TestWindow test;
};

TEST_F(LoginDialogTest, AsksForThePasswordAndThenForTheCode) {
    test.save_pictures("sign-in");
    test.click("login-submit-button");
    EXPECT_EQ(test.find<Label>("login-error")->text(), "Please enter your email and password");

    test.library.answer<call::account_start_totp_login>(challenge(bridge::TotpLoginState::Pending2Fa));
    enter_password();
    const auto [url, email, password, remember] = test.library.asked<call::account_start_totp_login>().at(0);
    EXPECT_EQ(email, "ada@example.com");
    EXPECT_EQ(password, " secret ");

    EXPECT_EQ(test.find<Label>("login-signed-in-line")->text(), "Signed in as ada@example.com");
    test.type("mfa-code-field", "12a34x5");
    EXPECT_EQ(test.find<QLineEdit>("mfa-code-field")->text(), "12345");
    test.click("login-submit-button");
    EXPECT_EQ(test.find<Label>("login-error")->text(), "Please enter the 6-digit verification code");
    test.save_pictures("sign-in-code");
}

TEST_F(LoginDialogTest, ShowsTheSecretOfANewAuthenticator) {
    test.library.answer<call::account_start_totp_login>(challenge(bridge::TotpLoginState::Unbound));
    test.library.answer<call::account_totp_enroll>(
        {.setup = {{.secret = "JBSWY3DPEHPK3PXP",
                    .otpauth_url = "otpauth://totp/Quillomar:ada@example.com?secret=JBSWY3DPEHPK3PXP"}}});
    enter_password();
    EXPECT_EQ(test.find<QLineEdit>("login-totp-secret")->text(), "JBSWY3DPEHPK3PXP");
    test.find("login-totp-qr-code");
    test.save_pictures("sign-in-authenticator");
}

TEST_F(LoginDialogTest, LeadsBackToTheConnectPage) {
    test.library.answer<call::account_start_totp_login>(
        {.error = {{bridge::AccountErrorKind::InvalidCredentials, "invalid_credentials", ""}}});
    enter_password();
    EXPECT_EQ(test.find<Label>("login-error")->text(), "Incorrect account or password");
    test.click("account-back-button");
    EXPECT_EQ(test.app.stage.pages(), std::vector{Page::Connect});
}

}  // namespace
}  // namespace quillomar::app::testing
