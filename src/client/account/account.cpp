#include "client/account/account.h"

#include <fmt/format.h>

#include "base/build_info.h"
#include "base/strings.h"
#include "base/utf8.h"
#include "platform/platform_name.h"

namespace quillomar::client {
namespace {

using Kind = AccountError::Kind;
using platform::kPlatformKey;

/// Returns the first letter and the domain of an email address, for the log.
std::string redact_email(std::string_view email) {
    const std::size_t at = email.find('@');
    if (at == std::string_view::npos || at == 0 || at + 1 == email.size()) return "<redacted>";
    return base::printable(email.substr(0, base::code_point_at(email, 0).length)) + "***" +
           base::printable(email.substr(at));
}

/// Returns true if the service sent no usable profile, so that it must be requested.
bool needs_user_hydration(const std::optional<UserProfile>& profile) {
    return !profile || base::trim(profile->id).empty();
}

AccountResult<UserProfile> fetch_current_user(const std::string& base_url, const std::string& access_token) {
    TRY(CurrentUserResponse reply,
        ask_service<CurrentUserResponse>(base_url, {.path = "/api/me"}, access_token));
    if (auto* wrapped = std::get_if<WrappedUserProfile>(&reply.form)) return std::move(wrapped->user);
    return std::get<UserProfile>(std::move(reply.form));
}

AccountResult<LoginResponse> post_login(const std::string& base_url, std::string_view email,
                                        std::string_view password, std::optional<std::string_view> totp_code,
                                        bool remember_me) {
    constexpr std::string_view kCall = "[Quillomar][account] POST /api/auth/login";
    fmt::print(stderr, "{} start base_url={} email={} remember_me={}\n", kCall, base::printable(base_url),
               redact_email(email), remember_me);
    const LoginRequest request{email, password, totp_code, remember_me, base::kVersion, kPlatformKey};
    auto reply = send_request(base_url, post("/api/auth/login", request));
    if (!reply) {
        fmt::print(stderr, "{} network_error={}\n", kCall, reply.error().detail);
        return fail(reply.error());
    }
    fmt::print(stderr, "{} response status={} {}\n", kCall, reply->status,
               base::http_status_phrase(reply->status));
    return parse_json<LoginResponse>(*reply);
}

AccountResult<AuthSessionResponse> post_totp(const char* path, const std::string& base_url,
                                             const std::string& token, std::string_view code) {
    const VerifyTotpRequest request{code, base::kVersion, kPlatformKey};
    return ask_service<AuthSessionResponse>(base_url, post(path, request), token);
}
constexpr const char* kVerify = "/api/auth/totp/verify";
constexpr const char* kActivate = "/api/auth/totp/activate";

}  // namespace

Account::Account(AccountSession session)
    : base_url_(normalize_base_url(session.base_url)),
      profile_(std::move(session.user)),
      tokens_(LoginTokens::of({session.access_token, session.refresh_token})) {}

AccountSession Account::session() const {
    TokenPair tokens = tokens_->newest();
    return {base_url_, std::move(tokens.access), std::move(tokens.refresh), profile_};
}

AccountResult<Account> Account::login(std::string_view base_url, std::string_view email,
                                      std::string_view password, std::optional<std::string_view> totp_code,
                                      bool remember_me) {
    std::string base = normalize_base_url(base_url);
    TRY(LoginResponse reply, post_login(base, email, password, totp_code, remember_me));
    if (auto* challenge = std::get_if<TotpLoginChallenge>(&reply.form)) {
        if (!totp_code || challenge->state == TotpLoginState::Unbound) return account_error(Kind::InvalidMfa);
        TRY(reply.form, post_totp(kVerify, base, challenge->access_token, *totp_code));
    }
    return from_auth_session(std::move(base), std::get<AuthSessionResponse>(std::move(reply.form)));
}

AccountResult<TotpLoginChallenge> Account::start_totp_login(std::string_view base_url, std::string_view email,
                                                            std::string_view password, bool remember_me) {
    TRY(LoginResponse reply,
        post_login(normalize_base_url(base_url), email, password, std::nullopt, remember_me));
    if (auto* challenge = std::get_if<TotpLoginChallenge>(&reply.form)) return std::move(*challenge);
    return account_error(Kind::JsonError, "login returned authenticated session before TOTP challenge");
}

AccountResult<Account> Account::verify_totp_login(std::string_view base_url, const std::string& token,
                                                  std::string_view code) {
    std::string base = normalize_base_url(base_url);
    TRY(AuthSessionResponse reply, post_totp(kVerify, base, token, code));
    return from_auth_session(std::move(base), std::move(reply));
}

AccountResult<MfaSetup> Account::enroll_totp(std::string_view base_url, const std::string& token) {
    return ask_service<MfaSetup>(normalize_base_url(base_url),
                                 {.method = "POST", .path = "/api/auth/totp/enroll"}, token);
}

AccountResult<Account> Account::activate_totp(std::string_view base_url, const std::string& token,
                                              std::string_view code) {
    std::string base = normalize_base_url(base_url);
    TRY(AuthSessionResponse reply, post_totp(kActivate, base, token, code));
    return from_auth_session(std::move(base), std::move(reply));
}

AccountResult<Account> Account::from_auth_session(std::string base_url, AuthSessionResponse reply) {
    if (needs_user_hydration(reply.user)) {
        TRY(reply.user, fetch_current_user(base_url, reply.access_token));
    }
    return Account({std::move(base_url), std::move(reply.access_token), std::move(reply.refresh_token),
                    std::move(reply.user)});
}

AccountResult<TokenPair> Account::renewed_after(const std::optional<std::string>& used_access) {
    return tokens_->renewed(used_access, [this](const std::string& refresh_token) {
        const RefreshRequest request{refresh_token, base::kVersion, kPlatformKey};
        return ask_service<RefreshResponse>(base_url_, post("/api/auth/refresh", request));
    });
}

Outcome<AccountError> Account::refresh() {
    // Uses the newest token instead of the caller's, so that the tokens are always renewed. This also works
    // after the computer was asleep for hours.
    TRY(const TokenPair tokens, renewed_after(tokens_->newest().access));
    if (!needs_user_hydration(profile_)) return {};
    auto profile = fetch_current_user(base_url_, *tokens.access);
    if (profile) {
        profile_ = *std::move(profile);
    } else {
        fmt::print(stderr,
                   "[Quillomar][account] refresh succeeded but profile hydration failed ({}); keeping the "
                   "rotated tokens and leaving the profile unset\n",
                   profile.error().message());
    }
    return {};
}

Outcome<AccountError> Account::change_password(std::string_view current_password,
                                               std::string_view new_password) {
    const ChangePasswordRequest request{current_password, new_password};
    TRY_DO(ask<base::JsonValue>(post("/api/auth/password", request)));
    return {};
}

Outcome<AccountError> Account::logout() {
    // The request is built again if it must be repeated, because the refresh token may have changed.
    TRY(const base::HttpReply reply, send_authorized([this] {
            return post("/api/auth/logout", LogoutRequest{tokens_->newest().refresh});
        }));
    TRY_DO(parse_json<base::JsonValue>(reply));
    tokens_->clear();
    profile_.reset();
    return {};
}

AccountResult<DeviceListResponse> Account::list_devices() {
    return ask<DeviceListResponse>({.path = "/api/me/devices"});
}

AccountResult<CanConnectResponse> Account::can_connect_details(std::string_view device_id) {
    return ask<CanConnectResponse>(
        {.path = "/api/acl/can_connect?device_id=" + base::url_escaped(device_id)});
}

AccountResult<base::HttpReply> Account::send_authorized(const std::function<ServiceRequest()>& build) {
    const std::optional<std::string> token = tokens_->newest().access;
    if (!token) return account_error(Kind::TokenExpired);
    TRY(base::HttpReply reply, send_request(base_url_, build(), token));
    if (reply.status != 401) return reply;
    if (const auto error = AccountError::from_reply(reply); error.kind != Kind::TokenExpired)
        return fail(error);
    TRY(const TokenPair renewed, renewed_after(token));
    return send_request(base_url_, build(), renewed.access);
}

}  // namespace quillomar::client
