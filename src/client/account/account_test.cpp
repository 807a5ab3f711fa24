#include "client/account/account.h"

#include "base/testing/http_server.h"
#include "client/account/registration.h"

namespace quillomar::client {
namespace {

using Kind = AccountError::Kind;
using testing::HttpServer;
using Answer = HttpServer::Answer;

constexpr const char* kUser =
    R"({"id":"1","email":"a@b","displayName":"A","role":"VIEWER","mfaEnabled":true})";

/// Returns a session with unique tokens, because this process remembers the tokens of each session.
AccountSession session_at(const HttpServer& server) {
    static int count = 0;
    const std::string number = std::to_string(++count);
    return {server.url(), "access" + number, "refresh" + number, {}};
}

std::string outcome_text(const AccountResult<DeviceListResponse>& result) {
    return result ? "devices" : result.error().message();
}

TEST(Account, RenewsOnlyExpiredTokens) {
    std::string refusal, refresh = R"({"access_token":"new"})";
    HttpServer server([&](const HttpServer::Request& request) -> Answer {
        if (request.target == "/api/auth/refresh") return {.body = refresh};
        if (request.headers.at("authorization") == "Bearer new") return {.body = R"({"items":[]})"};
        return {.status = 401, .body = refusal};
    });
    refusal = R"({"error":"session_invalidated"})";
    EXPECT_EQ(outcome_text(Account(session_at(server)).list_devices()), "session invalidated");
    EXPECT_EQ(server.requests().size(), 1u);

    refusal = "";
    Account account(session_at(server));
    const auto refresh_token = account.session().refresh_token;
    EXPECT_EQ(outcome_text(account.list_devices()), "devices");
    EXPECT_EQ(server.requests().size(), 4u);
    EXPECT_EQ(account.session().access_token, "new");
    EXPECT_EQ(account.session().refresh_token, refresh_token);

    refresh = R"({"access_token":"refused"})";
    EXPECT_EQ(outcome_text(Account(session_at(server)).list_devices()), "token expired");
    EXPECT_EQ(server.requests().size(), 7u);
    refresh = "{}";
    EXPECT_EQ(outcome_text(Account(session_at(server)).list_devices()),
              "decode error: missing field `access_token` at line 1 column 2");
    EXPECT_EQ(server.requests().size(), 9u);

    Account signed_out({server.url()});
    EXPECT_EQ(outcome_text(signed_out.list_devices()), "token expired");
    EXPECT_EQ(signed_out.refresh().error().kind, Kind::TokenExpired);
    EXPECT_EQ(server.requests().size(), 9u);
}

TEST(Account, LogoutSendsTheRenewedToken) {
    bool is_old = true;
    std::string reply;
    HttpServer server([&](const HttpServer::Request& request) -> Answer {
        if (request.target == "/api/auth/refresh") {
            return {.body = R"({"access_token":"fresh access","refresh_token":"fresh refresh"})"};
        }
        if (std::exchange(is_old, false)) return {.status = 401};
        return {.body = reply};
    });
    Account account(session_at(server));
    EXPECT_EQ(account.logout().error().kind, Kind::JsonError);
    EXPECT_EQ(server.requests().back().body, R"({"refresh_token":"fresh refresh"})");
    EXPECT_TRUE(account.session().has_token());
    reply = "null";
    EXPECT_TRUE(account.logout());
    EXPECT_FALSE(account.session().has_token());
}

TEST(Account, SignInRequestsAMissingProfile) {
    Answer login, me;
    HttpServer server(
        [&](const HttpServer::Request& request) { return request.target == "/api/me" ? me : login; });
    const auto sign_in = [&] { return Account::login(server.url(), "a@b", "p", std::nullopt, false); };
    login.body = R"({"access_token":"signed in","refresh_token":"r","user":null})";
    me = {.status = 401};
    EXPECT_EQ(sign_in().error().kind, Kind::TokenExpired);
    EXPECT_EQ(server.requests().size(), 2u);
    me = {.body = kUser};
    EXPECT_EQ(sign_in()->profile()->id, "1");

    EXPECT_EQ(Account::start_totp_login(server.url(), "a@b", "p", false).error().message(),
              "decode error: login returned authenticated session before TOTP challenge");
    login = {.raw = "HTTP/1.1 200 OK\r\nContent-Length: 99\r\n\r\n{"};
    EXPECT_EQ(sign_in().error().kind, Kind::NetworkError);
    login = {.status = 302, .headers = "Location: /api/me\r\n"};
    EXPECT_EQ(sign_in().error().message(), "server error 302: Found");
}

TEST(Account, LogContainsNoSecrets) {
    HttpServer server([](const HttpServer::Request&) { return Answer{.status = 401}; });
    for (const auto& [email, shown] : {std::pair{"ada@example.com", " email=a***@example.com "},
                                       {"@example.com", " email=<redacted> "},
                                       {"ada@", " email=<redacted> "}}) {
        ::testing::internal::CaptureStderr();
        (void)Account::login(server.url(), email, "password!", "123456", true);
        const std::string log = ::testing::internal::GetCapturedStderr();
        EXPECT_NE(log.find(shown), std::string::npos) << log;
        EXPECT_EQ(log.find("password!"), std::string::npos);
        EXPECT_EQ(log.find("123456"), std::string::npos);
    }
}

TEST(Account, MalformedTokenIsNeverSent) {
    HttpServer server([](const HttpServer::Request&) { return Answer(); });
    AccountSession session = session_at(server);
    session.access_token = "a\r\nX-Admin: 1";
    EXPECT_EQ(Account(session).list_devices().error().kind, Kind::NetworkError);
    EXPECT_TRUE(server.requests().empty());
}

}  // namespace
}  // namespace quillomar::client
