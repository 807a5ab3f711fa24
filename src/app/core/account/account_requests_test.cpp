/*
 * Tests signed-in requests against a local HTTP server, while a fake client library hands out the
 * renewed tokens. The server refuses every token but one, and the text of its refusal decides
 * whether the manager renews, gives up or wipes the keys. Wipes are counted against a baseline.
 * The last test covers a service that is destroyed in the middle of a request.
 */
#include <gtest/gtest.h>

#include "app/core/account/account_session_manager.h"
#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"
#include "base/testing/http_server.h"

namespace quillomar::app::testing {
namespace {

using quillomar::testing::HttpServer;
using Kind = AccountApiError::Kind;

/// An account service that accepts only the token "new", and a user who is signed in with the token "old".
class AccountRequestsTest : public ::testing::Test {
 protected:
    AccountRequestsTest() {
        // Answers repeatedly, because a renewal saves the session again after the first save.
        library.answer_always<call::account_save_session>({});
        result(account.set_account_session(session("old"), 0));
        // Installing the first user already forgets unlocked keys, so the tests compare with the
        // count after that.
        wipes_before = wipe_count();
    }
    // The path in the URL must not show up in requests. The fixed id makes a renewed session
    // belong to the same user, which keeps the keys unlocked.
    bridge::AccountSession session(const std::string& token) const {
        return {.base_url = server.url() + "/elsewhere",
                .access_token = token,
                .user = {{.id = "ada", .email = {}, .display_name = {}}}};
    }
    std::size_t wipe_count() const {
        return library.calls<call::trust_forget_unlocked_controller_keys>().size();
    }

    // Declared before the server, whose handler reads it, so it is destroyed after the server.
    std::string refusal = R"({"error":"token_expired"})";
    HttpServer server{[this](const HttpServer::Request& request) -> HttpServer::Answer {
        if (request.headers.at("authorization") == "Bearer new") return {.body = R"({"id":"ada"})"};
        return {.status = 401, .body = refusal};
    }};
    FakeLibrary library;
    AccountSessionManager account{library};
    std::size_t wipes_before = 0;
};

TEST_F(AccountRequestsTest, RenewsAnExpiredTokenAndRetries) {
    auto first = account.authorized_request("POST", "/api/things", "{}");
    auto second = account.authorized_request("GET", "/api/things");
    ASSERT_TRUE(wait_until([&] { return library.calls<call::account_refresh>().size() == 1; }));
    // The renewal stays unanswered until both requests have reached the server with the old token,
    // so both have to go through it.
    ASSERT_TRUE(wait_until([&] { return server.requests().size() == 2; }));
    library.answer_always<call::account_refresh>({.session = session("new")});
    EXPECT_EQ(result(first), R"({"id":"ada"})");
    EXPECT_EQ(result(second), R"({"id":"ada"})");
    EXPECT_EQ(wipe_count(), wipes_before);

    // The last request is a retry, and its target lacks the "/elsewhere" of the session's URL.
    const auto last = server.requests().back();
    EXPECT_EQ(last.target, "/api/things");
    EXPECT_EQ(last.headers.at("accept"), "application/json");
}

TEST_F(AccountRequestsTest, GivesUpIfTheNewTokenIsRejected) {
    // With an empty body the code is made from the status, "http_401", and still leads to a
    // renewal.
    refusal = "";
    library.answer<call::account_refresh>({.session = session("also-old")});
    const auto refused = result(account.authorized_request("GET", "/api/me"));
    EXPECT_EQ(refused.error().error, "http_401");
    // The original request and one retry, with no third attempt.
    EXPECT_EQ(server.requests().size(), 2);
    EXPECT_EQ(wipe_count(), wipes_before + 1);
}

TEST_F(AccountRequestsTest, WipesTheKeysWhenTheSessionIsInvalidated) {
    refusal = R"({"error":"session_invalidated"})";
    const auto refused = result(account.authorized_request("GET", "/api/me"));
    EXPECT_EQ(refused.error().error, "session_invalidated");
    EXPECT_EQ(refused.error().kind, Kind::Refused);
    // An invalidated session can't be rescued by new tokens, so no renewal may be tried.
    EXPECT_TRUE(library.calls<call::account_refresh>().empty());
    EXPECT_EQ(wipe_count(), wipes_before + 1);

    auto late = account.authorized_request("GET", "/api/me");
    account.local_sign_out();
    // Counted after the sign-out, so that a wipe by the sign-out itself doesn't blur the result.
    const std::size_t before = wipe_count();
    EXPECT_FALSE(result(late));
    EXPECT_EQ(wipe_count(), before) << "the user has signed out since the request";
}

TEST_F(AccountRequestsTest, ReportsWhyTheRequestWasNotSent) {
    // The code of the failed renewal must reach the caller instead of the server's 401.
    library.answer<call::account_refresh>({.error = {{{}, "invalid_refresh_token", ""}}});
    EXPECT_TRUE(result(account.authorized_request("GET", "/api/me")).error().session_ended());

    account.local_sign_out();
    EXPECT_EQ(result(account.authorized_request("GET", "/api/me")).error().error, "token_expired");
    // Used as given, because no session is installed after the sign-out above.
    const bridge::AccountSession nowhere{.base_url = "http://127.0.0.1:1", .access_token = "new"};
    const auto unreachable = result(account.fetch_user_profile(nowhere));
    EXPECT_EQ(unreachable.error().kind, Kind::NotSent);
    EXPECT_NE(unreachable.error().text(), "");
}

TEST(AccountServiceTest, DestructorDoesntWaitForAResponse) {
    const HttpServer silent([](const auto&) { return HttpServer::Answer{.never = true}; });
    QFuture<ApiResult<base::HttpReply>> reply;
    {
        AccountService service;
        reply = service.send({.path = "/", .base_url = silent.url()});
        // Makes sure that the request is under way before the service goes out of scope. Its
        // destructor then requests the stop that ends the wait for a server that stays silent.
        ASSERT_TRUE(wait_until([&] { return silent.requests().size() == 1; }));
    }
    EXPECT_EQ(result(reply).error().kind, Kind::NotSent);
}

}  // namespace
}  // namespace quillomar::app::testing
