/*
 * Describes each JSON message once, as a struct whose JSON_RECORD list names the keys and tells
 * which may be missing. Enums are translated by the json_texts overload for their type, and
 * replies that come in two shapes hold a std::variant listed with JSON_FORMS. A login starts with
 * LoginRequest and yields either tokens or a challenge, which is answered with VerifyTotpRequest.
 * The tokens and the profile then live in AccountSession, and RefreshRequest exchanges the refresh
 * token for new ones.
 */
#pragma once

#include "base/json_record.h"

/// Requests and replies of the account service for signing in, and the profile of the signed-in user.
///
/// The names of the records appear in the error messages of base::read_json. Requests use std::string_view
/// because they are only written.
namespace quillomar::client {

// This role and the two below are separate types because their texts overlap: "ADMIN" is both a
// Role and a TenantRole. A profile has a Role, while the other two are optional.
enum class Role { Superadmin, Admin, Operator, Viewer };
// The parameter has no name because its value isn't used. Its type alone selects the table.
constexpr auto json_texts(Role) {
    return std::to_array<base::JsonText<Role>>({
        {"SUPERADMIN", Role::Superadmin},
        {"ADMIN", Role::Admin},
        {"OPERATOR", Role::Operator},
        {"VIEWER", Role::Viewer},
    });
}

enum class TenantRole { Owner, Admin, Operator, Viewer };
constexpr auto json_texts(TenantRole) {
    return std::to_array<base::JsonText<TenantRole>>({
        {"OWNER", TenantRole::Owner},
        {"ADMIN", TenantRole::Admin},
        {"OPERATOR", TenantRole::Operator},
        {"VIEWER", TenantRole::Viewer},
    });
}

enum class PlatformRole { Admin, Support };
// These texts carry a prefix that the enumerators lack, so the texts can't be derived from the
// names.
constexpr auto json_texts(PlatformRole) {
    return std::to_array<base::JsonText<PlatformRole>>({
        {"PLATFORM_ADMIN", PlatformRole::Admin},
        {"PLATFORM_SUPPORT", PlatformRole::Support},
    });
}

// A flag that is missing in the reply stays false, so a permission has to be granted explicitly.
struct PermissionHints {
    bool is_platform_staff = false;
    bool can_manage_platform = false;
    bool can_manage_tenant = false;
    bool can_operate_tenant = false;
    bool can_view_tenant = false;
    JSON_RECORD(PermissionHints, or_default(camel(is_platform_staff)), or_default(camel(can_manage_platform)),
                or_default(camel(can_manage_tenant)), or_default(camel(can_operate_tenant)),
                or_default(camel(can_view_tenant)))
};

struct UserProfile {
    std::string id;
    std::string email;
    std::string display_name;
    Role role{};
    std::optional<TenantRole> tenant_role;
    std::optional<PlatformRole> platform_role;
    PermissionHints permissions;
    std::optional<std::string> parent_user_id;
    std::optional<std::string> tenant_root_id;
    std::optional<std::string> account_number;
    std::optional<std::string> account_path;
    // For this and the other optional members, std::nullopt means that the service gave no value,
    // which is different from 0.
    std::optional<std::int32_t> depth;
    std::optional<std::int32_t> max_sub_accounts;
    std::optional<std::int32_t> max_registered_devices;
    std::optional<std::int32_t> max_concurrent_remote_sessions;
    std::optional<std::int32_t> max_concurrent_forward_sessions;
    std::optional<bool> connect_rv2_required;
    bool mfa_enabled = false;
    // The id is accepted under three keys: "id", "userId" and "user_id". Members of several words
    // are listed with camel, while single words such as email and depth need no conversion.
    JSON_RECORD(UserProfile, also(id, "userId", "user_id"), email, camel(display_name), role,
                or_null(camel(tenant_role)), or_null(camel(platform_role)), or_default(permissions),
                or_null(camel(parent_user_id)), or_null(camel(tenant_root_id)),
                or_null(camel(account_number)), or_null(camel(account_path)), or_null(depth),
                or_null(camel(max_sub_accounts)), or_null(camel(max_registered_devices)),
                or_null(camel(max_concurrent_remote_sessions)),
                or_null(camel(max_concurrent_forward_sessions)), or_null(camel(connect_rv2_required)),
                camel(mfa_enabled))
};

/// The signed-in user and the account service. Also the content of the saved login.
struct AccountSession {
    // The member names are also the keys in the saved login, such as "base_url" and
    // "access_token". Renaming a member would therefore change the file format. Logins without a
    // refresh token or user can still be read.
    std::string base_url;
    // A session may have neither token, so it can be built from the service's address alone.
    std::optional<std::string> access_token = {};
    std::optional<std::string> refresh_token = {};
    std::optional<UserProfile> user = {};
    JSON_RECORD(AccountSession, base_url, or_null(access_token), or_null(refresh_token), or_null(user))

    bool has_token() const { return access_token || refresh_token; }
};

// The views don't own their text. The strings behind them have to live until the request has been
// written.
struct LoginRequest {
    std::string_view email;
    std::string_view password;
    std::optional<std::string_view> mfa_code;
    bool remember_me;
    std::string_view client_version;
    std::string_view os;
    JSON_RECORD(LoginRequest, email, password, mfa_code, camel(remember_me), camel(client_version), os)
};

struct AuthSessionResponse {
    std::string access_token;
    std::string refresh_token;
    // The reply may come without a profile, so having tokens doesn't mean that the user is known.
    std::optional<UserProfile> user;
    JSON_RECORD(AuthSessionResponse, access_token, refresh_token, user)
};

enum class TotpLoginState {
    Pending2Fa,  ///< the user must enter a code
    Unbound,     ///< the second factor must be set up first
};
constexpr auto json_texts(TotpLoginState) {
    return std::to_array<base::JsonText<TotpLoginState>>({
        {"pending-2fa", TotpLoginState::Pending2Fa},
        {"unbound", TotpLoginState::Unbound},
    });
}

/// The password was correct, but a second factor is needed. The token is only valid for that step.
struct TotpLoginChallenge {
    TotpLoginState state{};
    std::string token_type;
    std::string access_token;
    std::optional<std::int64_t> expires_in_seconds;
    // A reply without this list gives an empty one.
    std::vector<std::string> allowed;
    JSON_RECORD(TotpLoginChallenge, state, token_type, access_token, expires_in_seconds, or_default(allowed))
};

// Both forms have an access_token, so that key can't tell them apart. A session also needs
// refresh_token, while a challenge needs state and token_type. Code that uses the token must look
// at the form first, as the token of a challenge isn't a login.
struct LoginResponse {
    std::variant<AuthSessionResponse, TotpLoginChallenge> form;
    JSON_FORMS(LoginResponse, form)
};

// Holds the code but has no member for the token of the challenge.
struct VerifyTotpRequest {
    std::string_view code;
    std::string_view client_version;
    std::string_view os;
    JSON_RECORD(VerifyTotpRequest, code, camel(client_version), os)
};

// An otpauth link normally contains the secret as a parameter, so both members need the same care,
// for example in logs.
struct MfaSetup {
    std::string secret;
    std::string otpauth_url;
    JSON_RECORD(MfaSetup, secret, otpauth_url)
};

struct RefreshRequest {
    std::string_view refresh_token;
    std::string_view client_version;
    std::string_view os;
    JSON_RECORD(RefreshRequest, refresh_token, camel(client_version), os)
};

struct RefreshResponse {
    std::string access_token;
    // Is std::nullopt if the service sent just a new access token.
    std::optional<std::string> refresh_token;
    JSON_RECORD(RefreshResponse, access_token, refresh_token)
};

struct WrappedUserProfile {
    UserProfile user;
    JSON_RECORD(WrappedUserProfile, user)
};
// The profile comes either bare, as {"id": ...}, or inside another object, as {"user": {"id":
// ...}}. Users of this record have to handle both alternatives.
struct CurrentUserResponse {
    std::variant<UserProfile, WrappedUserProfile> form;
    JSON_FORMS(CurrentUserResponse, form)
};

struct LogoutRequest {
    // Unlike the other requests, this one owns its token, so it stays valid if the session it was
    // taken from is cleared.
    std::optional<std::string> refresh_token;
    JSON_RECORD(LogoutRequest, or_null(refresh_token))
};

struct ChangePasswordRequest {
    std::string_view current_password;
    std::string_view new_password;
    // The keys keep their underscores here, whereas client_version in other requests is listed
    // with camel. The style differs from key to key, so it can't be assumed for a new one.
    JSON_RECORD(ChangePasswordRequest, current_password, new_password)
};

}  // namespace quillomar::client
