/*
 * Drives the dialogs through a navigator, with a fake client library in place of the real one. The
 * fixture signs a user in, and each test then queues library replies, answers the open question
 * and checks the next one. A reply has to be queued before the answer that leads to its call.
 */
#include "app/core/account/account_dialogs.h"

#include <gtest/gtest.h>

#include "app/core/account/account_session_manager.h"
#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"

namespace quillomar::app::testing {
namespace {

class AccountDialogsTest : public ::testing::Test {
 protected:
    // The tests compare English texts, so the language is fixed first. The reply for saving is
    // queued before the session is installed, because installing it also saves it.
    AccountDialogsTest() {
        set_language(Language::English);
        library.answer<call::account_save_session>({});
        const bridge::AccountSession session{
            .base_url = "http://127.0.0.1:1",
            .access_token = "token",
            .user = {{.id = "ada", .email = "ada@example.com", .display_name = " Ada "}}};
        result(account.set_account_session(session, 0));
    }
    // Gives an empty string between two dialogs, so that asks() can keep polling.
    QString question() { return navigator.question() ? navigator.question()->title.to_string() : QString(); }
    bool asks(const char* title) {
        return wait_until([&] { return question() == title; });
    }

    FakeLibrary library;
    AccountSessionManager account{library};
    Navigator navigator;
    AccountDialogs dialogs{account, navigator};
};

TEST_F(AccountDialogsTest, SignOutAsksTwiceAndReportsWhatFailed) {
    dialogs.confirm_and_sign_out();
    ASSERT_TRUE(asks("Account"));
    EXPECT_EQ(navigator.question()->text.to_string(), "Signed in as Ada · ada@example.com");
    navigator.answer(true);
    ASSERT_TRUE(asks("Sign out?"));
    // Arrives within the 600 ms in which the confirmation ignores clicks, so the same question
    // must still be open.
    navigator.answer(true);  // second half of a double click
    EXPECT_EQ(question(), "Sign out?");
    QThread::msleep(600);

    // Both parts fail: the removal leaves a file behind and the server can't be reached. The
    // report must contain both paragraphs, the server's first.
    library.answer<call::account_save_session>({.error = {{{}, "local_logout_residual", "/left"}}});
    library.answer<call::account_logout>({.error = {{{}, "network_error", "offline"}}});
    navigator.answer(true);
    ASSERT_TRUE(asks("Sign-out not fully completed"));
    EXPECT_FALSE(account.session());
    const QString text = navigator.question()->text.to_string();
    EXPECT_TRUE(text.startsWith("The server could not confirm")) << text.toStdString();
    EXPECT_TRUE(text.endsWith("delete them: /left")) << text.toStdString();
}

TEST_F(AccountDialogsTest, ShowsSignedInWithoutAProfile) {
    EXPECT_EQ(text_without_profile(account).to_string(), "Signed in");
    // Not awaited, because the session must be gone as soon as the call returns.
    account.local_sign_out();
    EXPECT_EQ(text_without_profile(account).to_string(), "Not signed in");
}

TEST_F(AccountDialogsTest, AsksAgainUntilTheSavedLoginIsRemoved) {
    // One failure is for the first attempt and one for the first retry.
    for (int i = 0; i < 2; ++i)
        library.answer<call::account_save_session>({.error = {{{}, "local_logout_incomplete", "/login"}}});
    auto done = dialogs.sign_out_here(LocalizedText("Your session has expired."));
    ASSERT_TRUE(asks("Signed out"));
    EXPECT_EQ(account.take_pending_sign_in_notice().to_string(), "Your session has expired.");
    navigator.answer(true);
    ASSERT_TRUE(asks("Signed out"));
    library.answer<call::account_save_session>({});
    navigator.answer(true);
    result(done);
    EXPECT_FALSE(navigator.question());

    // Leaves the sign-in page first, so that its return can be put down to the call below, which
    // runs without a session.
    navigator.show(Page::Connect);
    dialogs.sign_out_here();
    EXPECT_EQ(navigator.pages(), std::vector{Page::SignIn}) << "even if no user is signed in";
}

}  // namespace
}  // namespace quillomar::app::testing
