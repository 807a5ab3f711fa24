#include "app/core/sign_in/password_change.h"

#include <gtest/gtest.h>

#include "app/core/account/account_session_manager.h"
#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"

namespace quillomar::app::testing {
namespace {

using Kind = bridge::AccountErrorKind;

class PasswordChangeTest : public ::testing::Test {
 protected:
    PasswordChangeTest() {
        set_language(Language::English);
        library.answer_always<call::account_save_session>({});
        result(account.set_account_session({.base_url = "", .access_token = "token"}, 0));
    }
    /// Returns the text that the user sees for this error of the account service.
    QString message_for(const bridge::AccountErrorInfo& error) {
        library.answer<call::account_change_password>({.error = error});
        EXPECT_FALSE(result(change.save(" old ", " new ")));
        EXPECT_FALSE(change.busy());
        return change.message().to_string();
    }

    FakeLibrary library;
    AccountSessionManager account{library};
    PasswordChange change{library, account};
};

TEST_F(PasswordChangeTest, ReportsWhyItHasFailed) {
    EXPECT_EQ(message_for({Kind::InvalidCredentials, "invalid_credentials", ""}),
              "The current password is incorrect");
    EXPECT_EQ(message_for({Kind::ServerError, "server_error", "server error 400: weak_password"}),
              "The new password is too weak");
    EXPECT_EQ(
        message_for({Kind::NetworkError, "network", "no route"}),
        "The account service can't be reached. Check your network and this computer's date and time, then try again.");
    EXPECT_EQ(message_for({Kind::ServerError, "client_version_unsupported", ""}), "")
        << "the update dialog shows this error";
    EXPECT_EQ(library.calls<call::account_check_for_update>().size(), 1u);
}

TEST_F(PasswordChangeTest, SendsOneChangeAtATime) {
    auto done = change.save(" old ", " new ");
    EXPECT_TRUE(change.busy());
    EXPECT_FALSE(result(change.save("another", "one")));
    library.answer<call::account_change_password>({});
    EXPECT_TRUE(result(done));
    const auto [session, current, changed] = library.calls<call::account_change_password>().at(0);
    EXPECT_EQ(current, " old ");
    EXPECT_EQ(changed, " new ");

    EXPECT_FALSE(result(change.save("old", "")));
    EXPECT_EQ(change.message().to_string(), "Enter the current password and a new one");
    account.local_sign_out();
    EXPECT_FALSE(result(change.save("old", "new")));
    EXPECT_TRUE(change.message().to_string().contains("Sign in again"));
    EXPECT_EQ(library.calls<call::account_change_password>().size(), 1u);
}

}  // namespace
}  // namespace quillomar::app::testing
