#include <sstream>

#include "service_routes.h"
#include "totp.h"

/// Signing in with a password and a code, and the tokens of a session.
namespace quillomar::testing::account {
namespace {

constexpr std::size_t kMinPasswordLength = 12;

struct Client {
    std::string client_version;
    std::string os;
    JSON_RECORD(Client, camel(client_version), os)
};
struct LoginRequest {
    std::string email;
    std::string password;
    std::optional<std::string> mfa_code;
    bool remember_me;
    JSON_RECORD(LoginRequest, email, password, mfa_code, camel(remember_me))
};
struct CodeRequest {
    std::string code;
    JSON_RECORD(CodeRequest, code)
};
struct RefreshRequest {
    std::optional<std::string> refresh_token;
    JSON_RECORD(RefreshRequest, refresh_token)
};
struct PasswordChange {
    std::string current_password;
    std::string new_password;
    JSON_RECORD(PasswordChange, current_password, new_password)
};
/// The answer to a step: a token for the next step, or the session after the last one.
struct SignInAnswer {
    std::string access_token;
    std::optional<std::string> refresh_token = {};
    std::optional<User> user = {};
    std::optional<std::string> state = {};
    std::optional<std::string> token_type = {};
    std::optional<std::int32_t> expires_in_seconds = {};
    std::vector<std::string> allowed = {};
    JSON_RECORD(SignInAnswer, access_token, refresh_token, user, state, token_type, expires_in_seconds,
                allowed)
};
struct CurrentUser {
    User user;
    JSON_RECORD(CurrentUser, user)
};

std::optional<std::array<unsigned, 3>> parse_version(const std::string& text) {
    std::array<unsigned, 3> version;
    char first = 0, second = 0;
    std::istringstream stream(text);
    stream >> version[0] >> first >> version[1] >> second >> version[2];
    return stream && first == '.' && second == '.' ? std::optional(version) : std::nullopt;
}

}  // namespace

Outcome<Answer> check_client(const State& state, const Call& call) {
    TRY(const Client client, call.read<Client>());
    const auto version = parse_version(client.client_version);
    if (!version || *version < *parse_version(state.min_supported) || client.os != "macos")
        return fail(refusal(426, "client_version_unsupported"));
    return {};
}

Answer ask_for_totp(State& state, const User& user) {
    return success(SignInAnswer{.access_token = state.new_token(user, Purpose::TotpStep),
                                .state = user.mfa_enabled ? "pending-2fa" : "unbound",
                                .token_type = "totp_temp",
                                .expires_in_seconds = 300,
                                .allowed = {user.mfa_enabled ? "verify" : "enroll"}});
}

Answer sign_in(State& state, const User& user) {
    if (user.needs_passkey && !user.has_passkey) {
        return success(SignInAnswer{.access_token = state.new_token(user, Purpose::PasskeySetup),
                                    .state = "passkey-setup-required",
                                    .token_type = "passkey_setup",
                                    .expires_in_seconds = 600,
                                    .allowed = {"register"}});
    }
    return success(SignInAnswer{.access_token = state.new_token(user, Purpose::Session),
                                .refresh_token = state.new_token(user, Purpose::Refresh),
                                .user = user});
}

Result login(State& state, const Call& call) {
    TRY_DO(check_client(state, call));
    TRY(const LoginRequest request, call.read<LoginRequest>());
    const User* const user = state.user_named(request.email);
    if (!user || user->password != request.password) return refusal(401, "invalid_credentials");
    if (user->status != "ACTIVE") return refusal(423, "account_locked_or_disabled");
    if (user->has_passkey) return refusal(409, "password_login_disabled");
    if (!user->mfa_enabled || !request.mfa_code) return ask_for_totp(state, *user);
    if (!user->accepts_totp_code(*request.mfa_code)) return refusal(401, "invalid_mfa");
    return sign_in(state, *user);
}

Result verify_totp(State& state, const Call& call) {
    TRY_DO(check_client(state, call));
    TRY(const CodeRequest request, call.read<CodeRequest>());
    if (!call.user->mfa_enabled) return refusal(409, "totp_needs_rebind");
    if (!call.user->accepts_totp_code(request.code)) return refusal(401, "totp_invalid");
    return sign_in(state, *call.user);
}

Result enroll_totp(State&, const Call& call) {
    if (call.user->mfa_enabled) return refusal(409, "already_registered");
    const std::string& secret = call.user->totp_offer = new_totp_secret();
    return success(Texts{{"secret", secret},
                         {"otpauth_url", "otpauth://totp/Quillomar:" + call.user->email +
                                             "?secret=" + secret + "&issuer=Quillomar"}});
}

Result activate_totp(State& state, const Call& call) {
    TRY_DO(check_client(state, call));
    TRY(const CodeRequest request, call.read<CodeRequest>());
    if (call.user->totp_offer.empty()) return refusal(409, "missing_secret_or_code");
    if (!totp_matches(call.user->totp_offer, request.code)) return refusal(401, "totp_invalid");
    call.user->bind_totp(std::exchange(call.user->totp_offer, ""));
    return sign_in(state, *call.user);
}

Result refresh(State& state, const Call& call) {
    TRY_DO(check_client(state, call));
    TRY(const RefreshRequest request, call.read<RefreshRequest>());
    if (!request.refresh_token) return refusal(401, "refresh_token_required");
    const User* const user = state.owner_of(*request.refresh_token, Purpose::Refresh);
    if (!user) return refusal(401, "invalid_refresh_token");
    state.tokens.erase(*request.refresh_token);  // valid only once
    return success(SignInAnswer{.access_token = state.new_token(*user, Purpose::Session),
                                .refresh_token = state.new_token(*user, Purpose::Refresh)});
}

/// Signs the user out on all devices.
Result logout(State& state, const Call& call) {
    TRY(const RefreshRequest request, call.read<RefreshRequest>());
    if (request.refresh_token && state.owner_of(*request.refresh_token, Purpose::Refresh) != call.user)
        return refusal(401, "session_invalidated");
    state.end_logins(*call.user);
    return Answer{};
}

Result change_password(State&, const Call& call) {
    TRY(const PasswordChange change, call.read<PasswordChange>());
    if (change.current_password != call.user->password) return refusal(401, "invalid_current_password");
    if (change.new_password.size() < kMinPasswordLength) return refusal(400, "weak_password");
    call.user->password = change.new_password;
    return Answer{};
}

Result me(State&, const Call& call) { return success(CurrentUser{*call.user}); }

}  // namespace quillomar::testing::account
