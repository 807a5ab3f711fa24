#include "app/ui/sign_in/login_dialog.h"

#include <QGuiApplication>

#include "app/core/testing/browser.h"
#include "app/ui/controls/selectable_text.h"
#include "app/ui/testing/test_window.h"
#include "base/testing/http_server.h"

namespace quillomar::app::testing {
namespace {

bridge::AccountTotpChallengeResult challenge(bridge::TotpLoginState state) {
    return {.challenge = {{.state = state, .token_type = "totp", .access_token = "for-the-code"}}};
}

struct LoginDialogTest : ::testing::Test {
    LoginDialogTest() {
        test.app.navigator.show(Page::SignIn);
        test.process_pending_events();
    }
    void enter_password() {
        test.type("email-field", " ada@example.com ");
        test.type("password-field", " secret ");
        test.press(Qt::Key_Return);
    }

    TestWindow test;
};

TEST_F(LoginDialogTest, AsksForThePasswordAndThenForTheCode) {
    test.save_screenshots("sign-in");
    test.click("login-submit-button");
    EXPECT_EQ(test.find<Label>("login-error")->text(), "Please enter your email and password");

    test.library.answer<call::account_start_totp_login>(challenge(bridge::TotpLoginState::Pending2Fa));
    enter_password();
    const auto [url, email, password, remember] = test.library.calls<call::account_start_totp_login>().at(0);
    EXPECT_EQ(email, "ada@example.com");
    EXPECT_EQ(password, " secret ");

    EXPECT_EQ(test.find<Label>("login-signed-in-line")->text(), "Password accepted for ada@example.com");
    test.type("mfa-code-field", "12a34x5");
    EXPECT_EQ(test.find<QLineEdit>("mfa-code-field")->text(), "12345");
    test.click("login-submit-button");
    EXPECT_EQ(test.find<Label>("login-error")->text(), "Please enter the 6-digit verification code");
    test.save_screenshots("sign-in-code");
}

TEST_F(LoginDialogTest, SuggestsTheEmailAddressOfAnExpiredLogin) {
    test.library.answer_always<call::account_save_session>({});
    test.library.answer_always<call::account_logout>({});
    const auto sign_in = [&] {
        test.app.navigator.show(Page::Connect);
        const bridge::AccountSession session{
            .base_url = "",
            .access_token = "token",
            .user = {{.id = "ada", .email = "ada@example.com", .display_name = "Ada"}}};
        result(test.app.account.set_account_session(session, result(test.app.account.begin_sign_in())));
    };
    sign_in();
    result(test.app.account.local_sign_out());
    test.process_pending_events();
    EXPECT_EQ(test.find<QLineEdit>("email-field")->text(), "ada@example.com");
    EXPECT_TRUE(test.find("password-field")->hasFocus());

    sign_in();
    result(test.app.account.sign_out_once());
    test.process_pending_events();
    EXPECT_EQ(test.find<QLineEdit>("email-field")->text(), "") << "another person may sign in next";
}

TEST_F(LoginDialogTest, ShowsTheSecretOfANewAuthenticator) {
    test.library.answer<call::account_start_totp_login>(challenge(bridge::TotpLoginState::Unbound));
    test.library.answer<call::account_totp_enroll>(
        {.setup = {{.secret = "JBSWY3DPEHPK3PXP",
                    .otpauth_url = "otpauth://totp/Quillomar:ada@example.com?secret=JBSWY3DPEHPK3PXP"}}});
    enter_password();
    EXPECT_EQ(test.find<SelectableText>("login-totp-secret")->toPlainText(), "JBSWY3DPEHPK3PXP");
    test.find("login-totp-qr-code");
    test.save_screenshots("sign-in-authenticator");
}

TEST_F(LoginDialogTest, SelectsARejectedCodeForReplacement) {
    const quillomar::testing::HttpServer service([](const auto&) {
        return quillomar::testing::HttpServer::Answer{.status = 401,
                                                      .body = R"({"error":"invalid_totp_code"})"};
    });
    test.app.account.service.origin = service.url();
    test.window.resize(1100, 640);  // lower than the dialog
    test.library.answer<call::account_start_totp_login>(challenge(bridge::TotpLoginState::Unbound));
    test.library.answer<call::account_totp_enroll>(
        {.setup = {{.secret = "JBSWY3DPEHPK3PXP", .otpauth_url = "otpauth:"}}});
    enter_password();
    test.type("mfa-code-field", "123456");
    test.press(Qt::Key_Return);
    EXPECT_TRUE(wait_until([&] {
        const auto* const message = test.find<Label>("login-error");
        return !message->text().isEmpty() && message->visibleRegion().boundingRect() == message->rect();
    }));
    EXPECT_EQ(test.find<QLineEdit>("mfa-code-field")->selectedText(), "123456");
}

TEST_F(LoginDialogTest, OpensTheBrowserToSetUpAPasskey) {
    const Browser browser;
    const quillomar::testing::HttpServer service([](const auto&) {
        return quillomar::testing::HttpServer::Answer{
            .body = R"({"access_token":"s","state":"passkey-setup-required","token_type":"passkey_setup"})"};
    });
    test.app.account.service.origin = service.url();
    test.library.answer<call::account_start_totp_login>(challenge(bridge::TotpLoginState::Pending2Fa));
    enter_password();
    test.type("mfa-code-field", "123456");
    test.press(Qt::Key_Return);
    test.find("login-passkey-setup-title");
    test.click("login-passkey-setup-browser-button");
    EXPECT_TRUE(wait_until([&] { return !browser.opened().empty(); }));
    EXPECT_TRUE(browser.opened().at(0).ends_with("/login"));
    EXPECT_TRUE(wait_until([&] { return !test.find<Label>("login-error")->text().isEmpty(); }));
    EXPECT_TRUE(test.shows("login-passkey-browser-button")) << "the user comes back with a passkey";
    test.save_screenshots("sign-in-passkey-setup");
}

TEST_F(LoginDialogTest, WaitsUntilASignOutHasFinished) {
    test.app.account.sign_out_once();
    test.find("login-sheet-signing-out");
    EXPECT_FALSE(test.shows("email-field"));
    EXPECT_FALSE(test.find("account-back-button")->hasFocus()) << "the user hasn't pressed Tab";
    test.save_screenshots("signing-out");
    test.library.answer<call::account_save_session>({});
    EXPECT_TRUE(test.find("email-field")->hasFocus());
}

TEST_F(LoginDialogTest, ReportsThatPlatformPasskeysAreUnavailable) {
    const quillomar::testing::HttpServer service([](const auto&) {
        return quillomar::testing::HttpServer::Answer{
            .body = R"({"challenge":")" + std::string(43, 'A') +
                    R"(","rpId":"localhost","userVerification":"required"})"};
    });
    test.app.account.service.origin = service.url();
    test.app.navigator.show(Page::Connect);
    test.process_pending_events();
    auto* const dialog = new LoginDialog(test.app, PasskeySignInMode::PlatformNative);
    dialog->setParent(&test.window);
    dialog->setGeometry(100, 100, 420, 600);
    dialog->show();
    EXPECT_FALSE(test.shows("login-passkey-browser-button"));
    test.click("login-passkey-native-button");
    auto* const message = test.find<Label>("login-error");
    EXPECT_TRUE(wait_until([&] { return message->text() == "Passkeys are not available on this device."; }));
}

TEST_F(LoginDialogTest, BackButtonShowsTheConnectPage) {
    test.library.answer<call::account_start_totp_login>(
        {.error = {{bridge::AccountErrorKind::InvalidCredentials, "invalid_credentials", ""}}});
    enter_password();
    EXPECT_EQ(test.find<Label>("login-error")->text(), "Incorrect account or password");
    test.click("account-back-button");
    EXPECT_EQ(test.app.navigator.pages(), std::vector{Page::Connect});
}

}  // namespace
}  // namespace quillomar::app::testing
