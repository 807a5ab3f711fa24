#pragma once

#include "client/account/account_error.h"
#include "client/bridge/account_records.h"
#include "client/bridge/connect_records.h"

/// Calls to the account service. Each blocks for up to 30 seconds per request. Parameters named `spare` are
/// ignored.
namespace quillomar::client::bridge {

// Signing in

AccountResult<AccountSession> account_login(const std::string& base_url, const std::string& email,
                                            const std::string& password,
                                            const std::optional<std::string>& totp_code, bool remember_me,
                                            const std::optional<std::string>& spare);
AccountResult<TotpLoginChallenge> account_start_totp_login(const std::string& base_url,
                                                           const std::string& email,
                                                           const std::string& password, bool remember_me);
AccountResult<AccountSession> account_totp_verify(const std::string& base_url,
                                                  const std::string& access_token, const std::string& code,
                                                  const std::optional<std::string>& spare);
AccountResult<MfaSetup> account_totp_enroll(const std::string& base_url, const std::string& access_token);
AccountResult<AccountSession> account_totp_activate(const std::string& base_url,
                                                    const std::string& access_token, const std::string& code,
                                                    const std::optional<std::string>& spare);

// Signed in

AccountResult<AccountSession> account_refresh(const AccountSession& session);
Outcome<AccountError> account_change_password(const AccountSession& session,
                                              const std::string& current_password,
                                              const std::string& new_password);
/// First revokes the access to unlocked keys. Doesn't remove the saved login.
Outcome<AccountError> account_logout(const AccountSession& session);

/// Never fails. Returns the status "unknown" if the service can't be reached or its answer isn't valid.
UpdateCheckResult account_check_for_update(const AccountSession& session);

// Devices

AccountResult<std::vector<DeviceListItem>> account_list_devices(const AccountSession& session);
/// Returns false instead of an error if the service denies the connection.
AccountResult<bool> account_can_connect(const AccountSession& session, const std::string& device_id);

/// Registers this computer under the id of its own key. Ignores `palvenor_id`.
AccountResult<DeviceRecord> account_register_device(const AccountSession& session,
                                                    const std::string& palvenor_id,
                                                    const std::string& hostname, const std::string& os,
                                                    const std::optional<std::string>& os_version,
                                                    const std::string& client_version);
std::expected<AccountHost, AccountErrorInfo> account_register_host(
    const AccountSession& session, const ClientIdentity& identity,
    const std::optional<std::string>& device_label, bool online);
std::expected<AccountHost, AccountErrorInfo> account_register_host_with_totp(
    const AccountSession& session, const ClientIdentity& identity,
    const std::optional<std::string>& device_label, bool online, const std::string& totp_code);
std::expected<AccountController, AccountErrorInfo> account_register_controller(
    const AccountSession& session, const ClientIdentity& identity,
    const std::optional<std::string>& device_label);

}  // namespace quillomar::client::bridge
