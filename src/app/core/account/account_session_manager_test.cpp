/*
 * Runs AccountSessionManager against a FakeLibrary, with each test supplying the library's answers
 * for saving, refreshing and logging out. Answers can be queued before a call or given while it is
 * pending. Tests use the second way to hold an operation in flight, start a competing sign-in or
 * sign-out, and then check which one wins. The last test covers ControllerKeys alone, because its
 * failure path ends the process.
 */
#include "app/core/account/account_session_manager.h"

#include <gtest/gtest.h>

#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"

namespace quillomar::app::testing {
namespace {

using State = SetSessionResult::State;

// The user id also determines the email address and display name, so two sessions with the same id
// belong to the same account. `token` tells apart successive sessions of one account.
bridge::AccountSession session_of(const std::string& user, const std::string& token = "token") {
    return {.base_url = "http://127.0.0.1:1",
            .access_token = token,
            .refresh_token = "again",
            .user = {{.id = user, .email = user + "@example.com", .display_name = user}}};
}

class AccountSessionManagerTest : public ::testing::Test {
 protected:
    // Leaves a standing answer for account_save_session, so later saves in the same test succeed
    // too unless the test queues another answer.
    SetSessionResult sign_in(const std::string& user) {
        library.answer_always<call::account_save_session>({});
        return result(account.set_account_session(session_of(user), result(account.begin_sign_in())));
    }
    // Sign-ins wipe the keys as well, so tests compare this count before and after a step instead
    // of expecting an absolute number.
    std::size_t wipe_count() const {
        return library.calls<call::trust_forget_unlocked_controller_keys>().size();
    }

    // Must be declared before `account`, which keeps a reference to it and so has to be destroyed
    // first.
    FakeLibrary library;
    AccountSessionManager account{library};
};

TEST_F(AccountSessionManagerTest, SharesARefreshOnlyWithinOneLogin) {
    sign_in("ada");
    auto first = account.refresh_account_session();
    auto second = account.refresh_account_session();
    EXPECT_EQ(library.calls<call::account_refresh>().size(), 1);

    // Ada's refresh is still unanswered here. Ben's refresh must not join it, or he would receive
    // the result of her login, so a second library call is expected.
    account.local_sign_out();
    sign_in("ben");
    auto third = account.refresh_account_session();
    EXPECT_EQ(library.calls<call::account_refresh>().size(), 2);

    // Answers the older call, Ada's. The late tokens must be dropped: both of her callers get an
    // error that ends the session, while Ben keeps his profile and his "token".
    library.answer<call::account_refresh>({.session = session_of("ada", "late")});
    EXPECT_EQ(result(first).error().error, "session_superseded");
    EXPECT_TRUE(result(second).error().session_ended());
    EXPECT_EQ(account.profile()->id, "ben");
    EXPECT_EQ(account.session()->access_token, "token");

    library.answer<call::account_refresh>({.session = session_of("ben", "new")});
    EXPECT_EQ(result(third)->access_token, "new");
    EXPECT_EQ(account.session()->access_token, "new");
}

TEST_F(AccountSessionManagerTest, ReportsWhyTheTokensWereNotRefreshed) {
    EXPECT_EQ(result(account.refresh_account_session()).error().error, "not_logged_in");

    sign_in("ada");
    const std::size_t before = wipe_count();
    // A reply with neither a session nor an error becomes the app's own code
    // "token_refresh_failed". It doesn't show that the login is invalid, so the keys stay.
    library.answer<call::account_refresh>({});
    EXPECT_EQ(result(account.refresh_account_session()).error().error, "token_refresh_failed");
    EXPECT_EQ(wipe_count(), before);

    // TokenExpired does end the session, so the keys are wiped exactly once, but the session
    // itself remains installed.
    library.answer<call::account_refresh>(
        {.error = {{bridge::AccountErrorKind::TokenExpired, "invalid_refresh_token", ""}}});
    EXPECT_EQ(result(account.refresh_account_session()).error().error, "invalid_refresh_token");
    EXPECT_EQ(wipe_count(), before + 1);
    EXPECT_TRUE(account.session()) << "the caller decides whether to sign out";
}

TEST_F(AccountSessionManagerTest, DiscardsASignInThatOverlapsWithASignOut) {
    // The number is taken before the sign-out starts, which is how set_account_session() can later
    // tell that the two crossed.
    const std::int64_t attempt = result(account.begin_sign_in());
    auto signing_out = account.sign_out_once();
    EXPECT_TRUE(account.signing_out());
    auto signed_in = account.set_account_session(session_of("ada"), attempt);
    // A new attempt has to wait for the sign-out, so its number is issued afterwards and the
    // sign-in at the end is accepted.
    auto next_attempt = account.begin_sign_in();
    EXPECT_FALSE(next_attempt.isFinished());

    // Removing the saved login uses account_save_session too, so this answer lets the sign-out
    // finish.
    library.answer<call::account_save_session>({});
    result(signing_out);
    EXPECT_EQ(result(signed_in).state, State::CrossedLogout);
    EXPECT_FALSE(account.session());

    library.answer<call::account_save_session>({});
    EXPECT_EQ(result(account.set_account_session(session_of("ada"), result(next_attempt))).state,
              State::Signed);
}

TEST_F(AccountSessionManagerTest, StaysSignedInIfTheLoginCantBeSaved) {
    const struct {
        const char* code;
        const char* shown;
    } cases[] = {
        {"session_lock_unavailable", "Another program is using"},
        {"another_instance_running", "Quillomar is already running"},
        {"network", "Check that the disk isn't full"},  // the library's code for errors of its files
    };
    for (const auto& [code, shown] : cases) {
        // The sign-in number 0 is accepted because no sign-out has started on this new manager.
        library.answer<call::account_save_session>({.error = {{{}, code, "raw message"}}});
        const auto signed_in = result(account.set_account_session(session_of("ada"), 0));
        EXPECT_EQ(signed_in.state, State::NotSaved);
        EXPECT_TRUE(signed_in.why.to_string().startsWith(shown)) << signed_in.why.to_string().toStdString();
        // The library's own message must not reach the user; the text is chosen by the error code.
        EXPECT_FALSE(signed_in.why.to_string().contains("raw message"));
        EXPECT_TRUE(account.session());
        ASSERT_TRUE(account.session_save_error());
        EXPECT_EQ(account.session_save_error()->to_string(), signed_in.why.to_string());
    }

    // A refresh saves the new tokens, and that successful save clears the error left by the
    // sign-in.
    library.answer<call::account_save_session>({});
    library.answer<call::account_refresh>({.session = session_of("ada")});
    result(account.refresh_account_session());
    EXPECT_FALSE(account.session_save_error());
}

TEST_F(AccountSessionManagerTest, RemovesTheSavedLoginAfterAPendingSave) {
    // The save stays unanswered, so the removal has to queue behind it. If both ran at once, the
    // save could finish last and bring back the login that the user has just left.
    auto signed_in = account.set_account_session(session_of("ada"), 0);
    auto signed_out = account.local_sign_out();
    // begin_sign_in() finishes although the removal is still waiting, and only the first save has
    // reached the library by then.
    result(account.begin_sign_in());
    EXPECT_EQ(library.calls<call::account_save_session>().size(), 1);

    library.answer<call::account_save_session>({.error = {{{}, "disk_full", ""}}});
    // The save failed, but the sign-out has replaced that login, so the result is Superseded and
    // not NotSaved.
    EXPECT_EQ(result(signed_in).state, State::Superseded);
    EXPECT_FALSE(account.session_save_error()) << "the user has signed out of that login";
    EXPECT_TRUE(wait_until([&] { return library.calls<call::account_save_session>().size() == 2; }));
    // A session without an access token is the request to remove the saved login.
    EXPECT_FALSE(std::get<0>(library.calls<call::account_save_session>()[1]).access_token);
    library.answer<call::account_save_session>({});
    EXPECT_FALSE(result(signed_out).removal_error);
}

TEST_F(AccountSessionManagerTest, WipesTheKeysOnSignInButNotOnRefresh) {
    sign_in("ada");
    std::size_t before = wipe_count();
    library.answer<call::account_refresh>({.session = session_of("ada", "new")});
    result(account.refresh_account_session());
    EXPECT_EQ(wipe_count(), before);

    // Switching accounts without a sign-out in between must still wipe the keys of the previous
    // user.
    sign_in("ben");
    EXPECT_EQ(wipe_count(), before + 1);

    account.local_sign_out();
    // Counted again after the sign-out, so the expected wipe comes from the sign-in itself, even
    // though the same user returns.
    before = wipe_count();
    sign_in("ben");
    EXPECT_EQ(wipe_count(), before + 1);
}

TEST_F(AccountSessionManagerTest, WipesTheKeysWhenAnErrorEndsTheSession) {
    using Kind = bridge::AccountErrorKind;
    sign_in("ada");
    const struct {
        Kind kind;
        std::string code;
        bool ends;
    } cases[] = {
        {Kind::TokenExpired, "x", true},
        {Kind::AccountLockedOrDisabled, "x", true},
        {Kind::Forbidden, "totp_needs_rebind", true},
        {Kind::Forbidden, "forbidden", false},
        {Kind::NetworkError, "network_error", false},
    };
    // For Forbidden the code decides: "totp_needs_rebind" ends the session, while a plain
    // "forbidden" doesn't.
    for (const auto& one : cases) {
        const std::size_t before = wipe_count();
        const bridge::AccountErrorInfo error{one.kind, one.code, ""};
        EXPECT_EQ(account.handle_account_bridge_error(error, account.session_generation()), one.ends);
        // `ends` converts to 1 or 0, so this expects exactly one wipe or none.
        EXPECT_EQ(wipe_count() - before, one.ends) << one.code;
        // An error from an earlier generation belongs to a login that has been replaced, so it
        // must not end the current one.
        EXPECT_FALSE(account.handle_account_bridge_error(error, account.session_generation() - 1));
    }
}

TEST_F(AccountSessionManagerTest, SignOutReportsWhatCouldntBeCompleted) {
    sign_in("ada");
    int signed_out = 0;
    QObject::connect(&account, &AccountSessionManager::signed_out, [&] { ++signed_out; });
    // The logout call gets no answer at first, so the short limit makes the timeout happen without
    // the default wait of 35 seconds.
    account.server_sign_out_timeout = std::chrono::milliseconds(20);

    library.answer<call::account_save_session>({.error = {{{}, "local_logout_residual", "/a; /b"}}});
    auto first = account.sign_out_once();
    // Joins the sign-out in progress: signed_out is emitted once and the server receives one
    // logout call.
    auto second = account.sign_out_once();
    EXPECT_FALSE(account.session());
    EXPECT_EQ(signed_out, 1);
    EXPECT_EQ(result(first).residue, "/a; /b");
    EXPECT_EQ(result(second).server_error, "timeout: the server did not confirm the sign-out");
    EXPECT_FALSE(account.signing_out());
    ASSERT_EQ(library.calls<call::account_logout>().size(), 1);
    // The request still carries the old token, although session() was already empty when
    // sign_out_once() returned.
    EXPECT_EQ(std::get<0>(library.calls<call::account_logout>()[0]).access_token, "token");

    library.answer<call::account_logout>({});  // too late
    sign_in("ada");
    // "local_logout_incomplete" means that the saved login is still there and fills removal_error,
    // whereas "local_logout_residual" above fills residue.
    library.answer<call::account_save_session>({.error = {{{}, "local_logout_incomplete", "/a"}}});
    library.answer<call::account_logout>({.error = {{{}, "network_error", "offline"}}});
    const SignOutResult left = result(account.sign_out_once());
    EXPECT_EQ(left.removal_error, "/a");
    EXPECT_EQ(left.server_error, "network_error: offline");
}

TEST(ControllerKeysDeathTest, ExitsIfSigningCantBeRefused) {
    const auto fail_all = [] {
        FakeLibrary library;
        // Wiping is tried twice before the fallback of refusing to sign, so both attempts have to
        // fail to get there.
        for (int i = 0; i < 2; ++i) library.fail_call<call::trust_forget_unlocked_controller_keys>("stuck");
        library.fail_call<call::trust_refuse_controller_key_signing>("deaf");
        ControllerKeys(library).forget_unlocked("logout");
    };
    // EXPECT_EXIT runs the call in a child process, so the exit doesn't stop the other tests. The
    // message must name the reason for the wipe and both errors.
    EXPECT_EXIT(fail_all(), ::testing::ExitedWithCode(70),
                "could not be forgotten \\(forget \\(logout\\) failed twice: stuck\\) .* refused \\(deaf\\)");
}

}  // namespace
}  // namespace quillomar::app::testing
