#include "app/core/sign_in/sign_in.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <QUrlQuery>
#include <QtConcurrentRun>

#include "account_service.h"
#include "app/core/account/account_session_manager.h"
#include "app/core/common/navigator.h"
#include "app/core/sign_in/browser_sign_in.h"
#include "app/core/sign_in/pending_enrolment.h"
#include "app/core/sign_in/platform_passkeys.h"
#include "app/core/testing/browser.h"
#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"
#include "authenticator.h"
#include "service_answers.h"

/// Tests how users sign in to the app.
namespace quillomar::testing {
namespace {

using app::LoginStep;
using app::Page;
using app::testing::result;
using app::testing::wait_until;
namespace bridge = app::bridge;
namespace call = app::call;

constexpr const char* kEmail = "ada@example.com";
constexpr const char* kPassword = "correct horse";

struct Challenge {
    std::string access_token;
    std::string state;
    JSON_RECORD(Challenge, access_token, state)
};

/// A platform that manages a single passkey.
class Platform : public app::PasskeyChannel {
 public:
    QFuture<Answer> get_credential(const std::string& options) override {
        return answer(keeper_.get(options));
    }
    QFuture<Answer> create_credential(const std::string& options) override {
        return answer(keeper_.create(options));
    }

 private:
    static QFuture<Answer> answer(std::string json) {
        return QtFuture::makeReadyFuture(Answer(std::move(json)));
    }
    const Authenticator keeper_;
};

class SignInTest : public ::testing::Test {
 protected:
    SignInTest() {
        app::set_language(app::Language::English);
        service.add_user_with_totp(kEmail, kPassword);
        account.service.origin = service.url();
        library.answer_always<call::account_save_session>({});
        library.answer_always<call::client_product_version>("4.1.36");
    }

    /// Simulates the client library, which sends the password and returns the service's challenge.
    void enter_password() {
        const app::ServiceRequest request{
            .method = "POST",
            .path = "/api/auth/login",
            .body = fmt::format(R"({{"email":"{}","password":"{}","clientVersion":"4.1.36","os":"macos",)"
                                R"("rememberMe":true}})",
                                kEmail, kPassword)};
        const auto reply = result(account.service.send(request));
        const auto challenge = base::read_json<Challenge>(reply.value().body).value();
        library.answer<call::account_start_totp_login>(
            {.challenge = {{.state = challenge.state == "unbound" ? bridge::TotpLoginState::Unbound
                                                                  : bridge::TotpLoginState::Pending2Fa,
                            .token_type = "totp_temp",
                            .access_token = challenge.access_token}}});
        result(sign_in.sign_in_with_totp(kEmail, kPassword));
    }
    void enter_code() { result(sign_in.finish_totp_sign_in(QString::fromStdString(service.code(kEmail)))); }
    std::string message() const { return sign_in.message().to_string().toStdString(); }
    void expect_signed_in() {
        EXPECT_EQ(navigator.pages(), std::vector{Page::Home}) << message();
        ASSERT_NE(account.profile(), nullptr);
        EXPECT_EQ(account.profile()->email, kEmail);
    }

    /// Sends a request of the browser while the app's event loop runs.
    base::HttpReply visit(const base::HttpRequest& request) {
        return result(QtConcurrent::run([&] { return base::HttpClient().send(request).value(); }));
    }

    AccountService service;
    app::testing::FakeLibrary library;
    app::Navigator navigator;
    app::AccountSessionManager account{library};
    app::SignIn sign_in{library, account, navigator};
    app::RecoveryCodes codes{sign_in, account};
};

TEST_F(SignInTest, SucceedsWithAPasswordAndACode) {
    enter_password();
    ASSERT_EQ(sign_in.step(), LoginStep::Pending2Fa) << message();
    result(sign_in.finish_totp_sign_in("12345"));
    EXPECT_EQ(message(), "Please enter the 6-digit verification code");
    const std::string code = service.code(kEmail);
    result(sign_in.finish_totp_sign_in(code == "123456" ? "654321" : "123456"));
    EXPECT_EQ(message(), "The verification code is incorrect");
    enter_code();
    expect_signed_in();
}

TEST_F(SignInTest, OffersARequiredUpdateAtEachAttempt) {
    library.answer_always<call::account_check_for_update>({.status = "", .latest_version = "5.0.0"});
    library.answer_always<call::account_start_totp_login>(
        {.error = {{{}, "client_version_unsupported", ""}}});
    for (int attempt = 1; attempt <= 2; ++attempt) {
        result(sign_in.sign_in_with_totp(kEmail, kPassword));
        EXPECT_TRUE(wait_until([&] { return account.required_update.prompt(); })) << "attempt " << attempt;
        account.required_update.close();
    }
}

TEST_F(SignInTest, IsCancelledByASignOut) {
    result(account.set_account_session({.base_url = service.url()}, 0));
    enter_password();
    library.answer<call::account_logout>({});
    result(account.sign_out_once());
    enter_code();
    EXPECT_EQ(sign_in.step(), LoginStep::Password);
    EXPECT_TRUE(message().starts_with("A sign-out finished while you were signing in")) << message();
    EXPECT_FALSE(account.session());
}

struct BrowserSignInTest : SignInTest {
    /// Returns the URL that the app has opened, at this test's service.
    std::string opened() {
        wait_until([&] { return !browser.opened().empty(); });
        const std::string url = browser.opened().at(0);
        return service.url() + url.substr(url.find("/desktop-login"));
    }
    std::string form() const {
        return fmt::format("email={}&password={}&code={}", kEmail, base::url_escaped(kPassword),
                           service.code(kEmail));
    }

    app::testing::Browser browser;
    app::BrowserSignIn by_browser{sign_in, library, account};
};

TEST_F(BrowserSignInTest, ReturnsASession) {
    const auto done = by_browser.sign_in_with_browser_passkey();
    EXPECT_EQ(message(), "Opening your browser to finish passkey sign-in…");
    const auto sent_back = visit({.method = "POST",
                                  .url = opened(),
                                  .body = form(),
                                  .content_type = "application/x-www-form-urlencoded"});
    ASSERT_EQ(sent_back.status, 302) << sent_back.body;
    const auto location = std::ranges::find(sent_back.headers, "Location", &base::HttpHeader::name);
    ASSERT_NE(location, sent_back.headers.end());
    EXPECT_TRUE(wait_until([&] {
        return message() == "Complete passkey and the verification code in your browser, then return here.";
    }));

    const base::HttpRequest callback{.url = location->value};
    EXPECT_EQ(visit(callback).status, 200);
    result(done);
    expect_signed_in();
    EXPECT_TRUE(account.session()->refresh_token);
    EXPECT_FALSE(base::HttpClient().send(callback)) << "the callback server is still listening";
}

TEST_F(BrowserSignInTest, ReportsWhyItFailed) {
    browser.refuse();
    result(by_browser.sign_in_with_browser_passkey());
    EXPECT_EQ(message(), "Could not open your browser.");
    browser.accept();
    by_browser.callback_timeout = std::chrono::milliseconds(1);
    result(by_browser.sign_in_with_browser_passkey());
    EXPECT_EQ(message(), "Browser sign-in was cancelled or timed out. Please try again.");
    EXPECT_FALSE(sign_in.busy());
}

TEST_F(BrowserSignInTest, HandlesRepliesOfTheTokenExchange) {
    const struct {
        HttpServer::Answer answer;
        const char* message;
    } cases[] = {
        {account::refusal(400, "invalid_grant"), "Browser sign-in failed. Please try again."},
        {{.body = "{}"}, "Browser sign-in failed. Please try again."},
        {{.body = R"({"accessToken":"a"})"},
         "Complete passkey and the verification code in your browser, then return here."},
    };
    for (const auto& [answer, expected] : cases) {
        service.override_answer("POST /api/auth/desktop/exchange", answer);
        const std::size_t before = browser.opened().size();
        const auto done = by_browser.sign_in_with_browser_passkey();
        ASSERT_TRUE(wait_until([&] { return browser.opened().size() > before; }));
        const QUrlQuery query(QUrl(QString::fromStdString(browser.opened().back())));
        const QString back = query.queryItemValue("relay", QUrl::FullyDecoded) +
                             "?code=once&state=" + query.queryItemValue("state");
        EXPECT_EQ(visit({.url = back.toStdString()}).status, 200);
        result(done);
        EXPECT_EQ(message(), expected);
    }
    EXPECT_EQ(account.session()->access_token, "a");
    EXPECT_FALSE(account.session()->refresh_token);
}

struct PasskeyTest : SignInTest {
    app::PlatformPasskeys passkeys{sign_in, codes, account, std::make_unique<Platform>()};
};

TEST_F(PasskeyTest, IsCreatedIfRequiredAndThenSignsIn) {
    service.require_passkey(kEmail);
    enter_password();
    enter_code();
    ASSERT_EQ(sign_in.step(), LoginStep::PasskeySetupRequired) << message();
    result(passkeys.enrol_passkey());
    ASSERT_EQ(sign_in.step(), LoginStep::RecoveryCodes) << message();
    ASSERT_EQ(codes.codes().size(), 10);
    EXPECT_FALSE(codes.rescue_only());
    EXPECT_EQ(codes.not_stored(), "");

    // The codes are still there when the app is opened again.
    app::SignIn again(library, account, navigator);
    const app::RecoveryCodes found(again, account);
    EXPECT_EQ(found.codes(), codes.codes());
    EXPECT_FALSE(found.rescue_only());

    result(codes.acknowledge_recovery_codes("ABCD-EFGH-IJKL"));
    EXPECT_EQ(message(), "That code does not match. Check it against the list above and try again.");
    result(codes.acknowledge_recovery_codes(" " + codes.codes().at(3)));
    expect_signed_in();
    EXPECT_FALSE(std::filesystem::exists(app::pending_enrolment_file()));

    result(passkeys.sign_in_with_native_passkey());
    EXPECT_EQ(again.step(), LoginStep::RecoveryCodes);
    EXPECT_EQ(sign_in.step(), LoginStep::Pending2Fa) << message();
}

TEST_F(PasskeyTest, IsUnavailableWithoutPlatformSupport) {
    app::PlatformPasskeys nowhere(sign_in, codes, account);
    result(nowhere.sign_in_with_native_passkey());
    EXPECT_EQ(message(), "Passkeys are not available on this device.");
    result(nowhere.enrol_passkey());
    EXPECT_EQ(message(), "The enrolment window has expired. Please sign in again and retry.");
}

TEST_F(PasskeyTest, ShowsCodesThatCantBeConfirmed) {
    service.require_passkey(kEmail);
    enter_password();
    enter_code();
    service.override_answer(
        "POST /api/auth/passkey/register/verify",
        HttpServer::Answer{
            .body = R"({"ok":true,"credential":{"id":"x"},"recovery_codes":["ABCD"],"session":{}})"});
    result(passkeys.enrol_passkey());
    EXPECT_EQ(codes.codes(), QStringList{"ABCD"});
    EXPECT_TRUE(codes.rescue_only());
    result(codes.delete_copy());
    EXPECT_EQ(sign_in.step(), LoginStep::Password);
    EXPECT_FALSE(std::filesystem::exists(app::pending_enrolment_file()));
}

}  // namespace
}  // namespace quillomar::testing
