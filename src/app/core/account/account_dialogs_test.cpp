#include "app/core/account/account_dialogs.h"

#include <gtest/gtest.h>

#include "app/core/account/account_session_manager.h"
#include "app/core/account/controller_capability_store.h"
#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"

namespace quillomar::app::testing {
namespace {

class AccountDialogsTest : public ::testing::Test {
 protected:
    AccountDialogsTest() {
        set_language(Language::English);
        library.answer<call::account_save_session>({});
        const bridge::AccountSession session{
            .base_url = "http://127.0.0.1:1",
            .access_token = "token",
            .user = {{.id = "ada", .email = "ada@example.com", .display_name = " Ada "}}};
        result(account.set_account_session(session, 0));
    }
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
    navigator.answer(true);  // second half of a double click
    EXPECT_EQ(question(), "Sign out?");
    QThread::msleep(600);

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
    account.local_sign_out();
    EXPECT_EQ(text_without_profile(account).to_string(), "Not signed in");
}

TEST_F(AccountDialogsTest, AsksAgainUntilTheSavedLoginIsRemoved) {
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

    navigator.show(Page::Connect);
    dialogs.sign_out_here();
    EXPECT_EQ(navigator.pages(), std::vector{Page::SignIn}) << "even if no user is signed in";
}

TEST(RequiredUpdateTest, PromptsOncePerVersion) {
    FakeLibrary library;
    AccountSessionManager account(library);
    RequiredUpdate& update = account.required_update;
    const bridge::AccountErrorInfo refused{{}, "server_error", "server error 426: upgrade"};
    EXPECT_TRUE(account.note_client_version_unsupported(refused));
    EXPECT_TRUE(account.note_client_version_unsupported(refused));
    EXPECT_TRUE(update.upgrade_required());
    EXPECT_EQ(library.calls<call::account_check_for_update>().size(), 1);
    library.fail_call<call::account_check_for_update>("offline");
    ASSERT_TRUE(wait_until([&] { return update.prompt().has_value(); }));
    EXPECT_FALSE(update.prompt()->result) << "the prompt is shown even if the check fails";
    EXPECT_TRUE(update.prompt()->back_to_sign_in);

    const RequiredUpdate::Prompt found{.result = {{.status = "below_minimum", .latest_version = "5.0.0"}}};
    update.offer(found);
    EXPECT_FALSE(update.prompt()->result) << "one dialog at a time";
    update.close();
    update.offer(found);
    EXPECT_EQ(update.prompt()->result, found.result);
    update.close();
    update.offer(found);
    EXPECT_FALSE(update.prompt());

    update.prompt_required_update({});
    account.local_sign_out();
    library.answer<call::account_check_for_update>({.status = "below_minimum", .latest_version = "6.0.0"});
    result(account.begin_sign_in());
    EXPECT_FALSE(update.prompt()) << "the user has signed out since the request";
    EXPECT_FALSE(update.upgrade_required());

    update.prompt_required_update({});
    account.local_sign_out();
    update.prompt_required_update({});
    EXPECT_EQ(library.calls<call::account_check_for_update>().size(), 4)
        << "the check is repeated after a new sign-in";
}

TEST(RequiredUpdateTest, RequiredUpdateReplacesAnOptionalOne) {
    FakeLibrary library;
    RequiredUpdate update(library);
    const auto offer = [&](const char* version, bool required) {
        update.offer({.result = {{.status = "", .latest_version = version}}, .required = required});
    };
    offer("5.1.0", false);
    offer("5.1.0", true);
    EXPECT_TRUE(update.prompt()->required);
    offer("5.2.0", false);
    EXPECT_TRUE(update.prompt()->required);
    update.close();

    offer("5.3.0", false);
    update.prompt_required_update({});
    update.close();
    library.answer<call::account_check_for_update>({.status = "", .latest_version = "5.3.0"});
    EXPECT_TRUE(wait_until([&] { return update.prompt().has_value(); }))
        << "only the optional update was dismissed";
}

TEST(ControllerCapabilityStoreTest, QueriesTheLibraryOnce) {
    FakeLibrary library;
    ControllerCapabilityStore store(library);
    auto first = store.controller_hardware_status_cached();
    auto second = store.controller_hardware_status_cached();
    library.answer<call::controller_hardware_status>(
        {.available = true, .reason = "available", .backend = "", .detail = "x"});
    EXPECT_FALSE(result(first).available);
    EXPECT_EQ(result(second).detail, "incoherent answer: reason=available backend=");
    EXPECT_EQ(result(store.controller_hardware_status_cached()).reason, "check_failed");
    EXPECT_EQ(library.calls<call::controller_hardware_status>().size(), 1);
}

}  // namespace
}  // namespace quillomar::app::testing
