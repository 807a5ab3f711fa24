#pragma once

#include "base/packed_values.h"

/// The account, its devices and updates, as the user interface sees them. Times are strings such as
/// 2025-03-01T08:15:30+00:00.
namespace quillomar::client::bridge {

// Errors

enum class AccountErrorKind : std::int32_t {
    InvalidCredentials,
    InvalidMfa,
    AccountLockedOrDisabled,
    NetworkError,
    TokenExpired,
    Forbidden,
    OwnershipConflict,
    QuotaExceeded,
    NotFound,
    ServerError,
    DecodeError,
    ControllerCustody,
};
JSON_ENUM(AccountErrorKind)
struct AccountErrorInfo {
    AccountErrorKind kind{};
    std::string code;
    std::string message;
    JSON_RECORD(AccountErrorInfo, kind, code, message)
};

struct AccountOperationResult {
    std::optional<AccountErrorInfo> error = {};
    JSON_RECORD(AccountOperationResult, error)
};

// The signed-in user

enum class Role : std::int32_t { Superadmin, Admin, Operator, Viewer };
JSON_ENUM(Role)

struct UserProfile {
    std::string id;
    std::string email;
    std::string display_name;
    Role role{};
    std::optional<std::string> tenant_role = {};    ///< "OWNER", "ADMIN", "OPERATOR" or "VIEWER"
    std::optional<std::string> platform_role = {};  ///< "PLATFORM_ADMIN" or "PLATFORM_SUPPORT"
    std::optional<std::string> parent_user_id = {};
    std::optional<std::string> tenant_root_id = {};
    std::optional<std::string> account_path = {};
    std::optional<std::string> account_number = {};
    std::optional<std::int32_t> depth = {};
    std::optional<std::int32_t> max_sub_accounts = {};
    std::optional<std::int32_t> max_concurrent_remote_sessions = {};
    std::optional<bool> connect_rv2_required = {};
    bool mfa_enabled = false;
    JSON_RECORD(UserProfile, id, email, display_name, role, tenant_role, platform_role, parent_user_id,
                tenant_root_id, account_path, account_number, depth, max_sub_accounts,
                max_concurrent_remote_sessions, connect_rv2_required, mfa_enabled)
};

/// The signed-in user. The user interface may keep using the same AccountSession after its tokens were
/// renewed, because the library finds the newest tokens on its own. `spare` isn't used.
struct AccountSession {
    std::string base_url;
    std::optional<std::string> access_token = {};
    std::optional<std::string> refresh_token = {};
    std::optional<UserProfile> user = {};
    std::optional<std::string> spare = {};
    JSON_RECORD(AccountSession, base_url, access_token, refresh_token, user, spare)
};
/// Result of restoring a login. If there was a problem with its file, it can contain a session and an error.
struct AccountSessionResult {
    std::optional<AccountSession> session = {};
    std::optional<AccountErrorInfo> error = {};
    JSON_RECORD(AccountSessionResult, session, error)
};

enum class TotpLoginState : std::int32_t {
    Pending2Fa,  ///< the user must enter a code
    Unbound,     ///< the second factor must be set up first
};
JSON_ENUM(TotpLoginState)
struct TotpLoginChallenge {
    TotpLoginState state{};
    std::string token_type;
    std::string access_token;  ///< only valid for the next step
    std::optional<std::int64_t> expires_in_seconds = {};
    std::vector<std::string> allowed = {};
    JSON_RECORD(TotpLoginChallenge, state, token_type, access_token, expires_in_seconds, allowed)
};
struct AccountTotpChallengeResult {
    std::optional<TotpLoginChallenge> challenge = {};
    std::optional<AccountErrorInfo> error = {};
    JSON_RECORD(AccountTotpChallengeResult, challenge, error)
};
struct MfaSetup {
    std::string secret;
    std::string otpauth_url;
    JSON_RECORD(MfaSetup, secret, otpauth_url)
};
struct AccountMfaSetupResult {
    std::optional<MfaSetup> setup = {};
    std::optional<AccountErrorInfo> error = {};
    JSON_RECORD(AccountMfaSetupResult, setup, error)
};

struct UpdateCheckResult {
    std::string status;  ///< "unknown", "up_to_date", "update_available" or "below_minimum"
    std::optional<std::string> latest_version = {};
    std::optional<std::string> min_supported_version = {};
    std::optional<std::string> download_url = {};
    std::optional<std::string> release_notes_url = {};
    bool force_update = false;
    std::string current_version = {};
    JSON_RECORD(UpdateCheckResult, status, latest_version, min_supported_version, download_url,
                release_notes_url, force_update, current_version)
};

// Devices

enum class DeviceStatus : std::int32_t { Pending, Approved, Disabled };
JSON_ENUM(DeviceStatus)

struct DeviceOwnerProfile {
    std::string id;
    std::string email;
    std::string display_name;
    Role role{};
    std::optional<std::string> tenant_role = {};
    std::optional<std::string> platform_role = {};
    std::optional<std::string> parent_user_id = {};
    std::optional<std::string> tenant_root_id = {};
    std::optional<std::string> account_path = {};
    std::optional<std::int32_t> depth = {};
    std::optional<std::int32_t> max_sub_accounts = {};
    JSON_RECORD(DeviceOwnerProfile, id, email, display_name, role, tenant_role, platform_role, parent_user_id,
                tenant_root_id, account_path, depth, max_sub_accounts)
};
struct DeviceListItem {
    std::string id;
    std::string palvenor_id;  ///< id under which the device was registered
    std::string hostname;
    std::string os;
    DeviceStatus status{};
    std::optional<DeviceOwnerProfile> owner = {};
    std::optional<std::string> owner_user_id = {};
    std::optional<std::string> owner_account_name = {};
    std::optional<std::string> effective_permission = {};  ///< "view" or "control"
    /// "owner_self", "owner_descendant", "group_acl" or "platform_admin"
    std::optional<std::string> visibility_reason = {};
    bool can_connect = false;
    std::optional<std::string> connectable_host_id = {};  ///< host id to connect to, for this device
    std::optional<std::string> host_id = {};
    bool host_online = false;
    std::optional<std::string> host_last_seen_at = {};
    std::optional<std::string> last_seen_at = {};
    JSON_RECORD(DeviceListItem, id, palvenor_id, hostname, os, status, owner, owner_user_id,
                owner_account_name, effective_permission, visibility_reason, can_connect, connectable_host_id,
                host_id, host_online, host_last_seen_at, last_seen_at)
};
struct AccountDeviceListResult {
    std::vector<DeviceListItem> devices = {};
    std::optional<AccountErrorInfo> error = {};
    JSON_RECORD(AccountDeviceListResult, devices, error)
};
struct AccountBoolResult {
    bool value = false;
    std::optional<AccountErrorInfo> error = {};
    JSON_RECORD(AccountBoolResult, value, error)
};

struct AccountHost {
    std::string id;
    std::string account_id;
    std::string host_id;
    std::string host_pubkey;
    std::optional<std::string> device_label;
    bool online = false;
    std::string last_seen_at;
    std::string created_at;
    std::string updated_at;
    JSON_RECORD(AccountHost, id, account_id, host_id, host_pubkey, device_label, online, last_seen_at,
                created_at, updated_at)
};
struct AccountTrustHostResult {
    std::optional<AccountHost> host = {};
    std::optional<AccountErrorInfo> error = {};
    JSON_RECORD(AccountTrustHostResult, host, error)
};
struct AccountController {
    std::string id;
    std::string account_id;
    std::string controller_pubkey;
    std::optional<std::string> device_label;
    std::string last_seen_at;
    std::string created_at;
    std::string updated_at;
    JSON_RECORD(AccountController, id, account_id, controller_pubkey, device_label, last_seen_at, created_at,
                updated_at)
};
struct AccountTrustControllerResult {
    std::optional<AccountController> controller = {};
    std::optional<AccountErrorInfo> error = {};
    JSON_RECORD(AccountTrustControllerResult, controller, error)
};
struct DeviceRecord {
    std::string id;
    std::string palvenor_id;
    std::string hostname;
    std::string os;
    std::optional<std::string> owner_user_id;
    DeviceStatus status{};
    std::optional<std::string> last_seen_at;
    JSON_RECORD(DeviceRecord, id, palvenor_id, hostname, os, owner_user_id, status, last_seen_at)
};
struct AccountDeviceRegisterResult {
    std::optional<DeviceRecord> device = {};
    std::optional<AccountErrorInfo> error = {};
    JSON_RECORD(AccountDeviceRegisterResult, device, error)
};

}  // namespace quillomar::client::bridge
