#pragma once

#include "account_service.h"
#include "app/core/account/account_session_manager.h"
#include "app/core/testing/result.h"

/// Signs in to the account service, for tests of the app's logic.
namespace quillomar::testing {

struct AppLogin {
    std::string email;
    std::string password;
    std::string mfa_code;
    std::string client_version = "4.1.36";
    std::string os = "macos";
    bool remember_me = true;
    JSON_RECORD(AppLogin, email, password, mfa_code, camel(client_version), os, camel(remember_me))
};
struct AppTokens {
    std::string access_token;
    JSON_RECORD(AppTokens, access_token)
};

/// Signs in a user who has an authenticator. Returns the session with the profile, without installing it.
inline app::bridge::AccountSession log_in(const AccountService& service, app::AccountSessionManager& account,
                                          const std::string& email, const std::string& password) {
    const AppLogin login{.email = email, .password = password, .mfa_code = service.code(email)};
    const auto reply = app::testing::result(account.service.send({.method = "POST",
                                                                  .path = "/api/auth/login",
                                                                  .body = base::write_json(login),
                                                                  .base_url = service.url()}));
    app::bridge::AccountSession session{
        .base_url = service.url(),
        .access_token = base::read_json<AppTokens>(reply.value().body).value().access_token};
    session.user = app::testing::result(account.fetch_user_profile(session)).value();
    return session;
}

}  // namespace quillomar::testing
