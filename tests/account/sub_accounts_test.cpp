/*
 * Drives the app's sub-account list against a test account service, while a fake library answers
 * what the app asks of its client library. The fixture signs the owner in, and each test then
 * changes accounts and checks the items, the error and how many requests reached the service.
 * Operations are asynchronous: a test passes them to result() to get the outcome, or leaves one
 * running to see how the list behaves meanwhile.
 */
#include "app/core/account/sub_accounts.h"

#include <gtest/gtest.h>

#include "app/core/testing/fake_library.h"
#include "app_login.h"
#include "service_answers.h"

/// Tests how the app manages sub-accounts.
namespace quillomar::testing {
namespace {

using app::testing::result;
namespace call = app::call;
namespace bridge = app::bridge;

constexpr const char* kOwner = "ada@example.com";
constexpr const char* kPassword = "correct horse";

class SubAccountsTest : public ::testing::Test {
 protected:
    SubAccountsTest() {
        app::set_language(app::Language::English);
        service.add_user_with_totp(kOwner, kPassword);
        library.answer_always<call::account_save_session>({});
        result(account.set_account_session(sign_in(), 0));
    }
    bridge::AccountSession sign_in() {
        // A separate manager does the log-in, so `account` doesn't change and the session can
        // serve either as the first one or as the answer to a refresh.
        app::AccountSessionManager signed_out(library);
        return log_in(service, signed_out, kOwner, kPassword);
    }
    QString error() const { return accounts.error().to_string(); }

    AccountService service;
    // The order matters: `account` refers to the library and `accounts` to `account`, so each is
    // destroyed before what it refers to.
    app::testing::FakeLibrary library;
    app::AccountSessionManager account{library};
    app::SubAccounts accounts{account};
    // The spaces around the email and name must be trimmed, but the one before the password is
    // part of it.
    const app::NewSubAccount bob{" bob@example.com ", " Bob ", " twelve chars", "OPERATOR"};
};

TEST_F(SubAccountsTest, CanBeCreatedRemovedAndGivenAnotherRole) {
    EXPECT_TRUE(result(accounts.create(bob)));
    ASSERT_EQ(accounts.items().size(), 1u);
    const std::string id = accounts.items()[0].id;
    EXPECT_EQ(accounts.items()[0].email, "bob@example.com");
    EXPECT_EQ(accounts.items()[0].role_in_tenant(), "OPERATOR");

    // The role change now meets an expired token, so it succeeds only if the app refreshes the
    // session with the answer prepared here.
    service.expire_access_tokens();
    library.answer<call::account_refresh>({.session = sign_in()});
    result(accounts.change_role(id, "ADMIN"));
    EXPECT_EQ(accounts.items()[0].role_in_tenant(), "ADMIN") << error().toStdString();

    result(accounts.disable(id));
    EXPECT_TRUE(accounts.items()[0].disabled());

    // If the id were put into the path as it is, "../me" could lead to /api/me. The unchanged
    // count shows that it doesn't.
    const std::size_t calls = service.request_count("/api/me");
    result(accounts.disable("../me"));
    EXPECT_EQ(error(), "The account service couldn't do that. Please try again later.");
    EXPECT_EQ(service.request_count("/api/me"), calls);
}

TEST_F(SubAccountsTest, KeepTheFirstPasswordUntilDismissed) {
    result(accounts.create(bob));
    const app::SubAccounts::FirstPassword first{"bob@example.com", " twelve chars"};
    EXPECT_EQ(accounts.first_passwords(), std::vector{first});
    result(accounts.refresh());
    EXPECT_EQ(accounts.first_passwords(), std::vector{first});
    accounts.dismiss_first_password(first.email);
    EXPECT_TRUE(accounts.first_passwords().empty());

    result(accounts.create({"eve@example.com", "Eve", "correct horse", "VIEWER"}));
    EXPECT_EQ(accounts.first_passwords().size(), 1u);
    account.local_sign_out();
    EXPECT_TRUE(accounts.first_passwords().empty());
    EXPECT_TRUE(accounts.items().empty());
}

TEST_F(SubAccountsTest, ReportErrors) {
    // "eleven char" has 11 characters, one too few. The app itself refuses it, so no request is
    // counted.
    EXPECT_FALSE(result(accounts.create({"bob@example.com", "Bob", "eleven char", "VIEWER"})));
    EXPECT_EQ(error(), "Enter an email, display name, and an initial password of at least 12 characters");
    EXPECT_EQ(service.request_count("/api/sub-accounts"), 0u);

    result(accounts.create(bob));
    // Here the service refuses, because the email is taken, and the list must not gain a second
    // item.
    EXPECT_FALSE(result(accounts.create(bob)));
    EXPECT_EQ(error(), "Email already exists");
    EXPECT_EQ(accounts.items().size(), 1u);

    // Only DELETE is overridden, so the refresh below still works and clears the error.
    service.override_answer("DELETE *", account::refusal(503, "busy"));
    result(accounts.disable(accounts.items()[0].id));
    EXPECT_EQ(error(), "The account service couldn't do that. Please try again later.");
    result(accounts.refresh());
    EXPECT_EQ(error(), "");
}

TEST_F(SubAccountsTest, RunOneRequestAtATimeAndStopAtSignOut) {
    // The list request stays open, which keeps `accounts` busy until the sign-out ends it.
    service.override_answer("GET /api/sub-accounts", HttpServer::Answer{.never = true});
    accounts.refresh();
    EXPECT_TRUE(accounts.busy());
    EXPECT_FALSE(result(accounts.create(bob)));
    account.local_sign_out();
    EXPECT_FALSE(accounts.busy());
    result(accounts.refresh());
    EXPECT_FALSE(accounts.busy()) << "no user is signed in";
}

}  // namespace
}  // namespace quillomar::testing
