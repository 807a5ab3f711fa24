#include "client/bridge/account_calls.h"

#include <fmt/format.h>

#include "base/build_info.h"
#include "base/strings.h"
#include "client/account/registration.h"
#include "client/account/update_manifest.h"
#include "client/bridge/account_conversion.h"
#include "client/bridge/account_sessions.h"
#include "client/bridge/call_errors.h"
#include "client/bridge/client_identities.h"
#include "client/connect/host_version_floor.h"
#include "client/trust/controller_custody.h"
#include "platform/platform_name.h"

namespace quillomar::client::bridge {
namespace {

/// Returns the session that the user interface keeps after a sign-in.
AccountResult<AccountSession> session_of(const AccountResult<Account>& account) {
    if (!account) return fail(account.error());
    return from_core(account->session());
}

std::expected<transport::DeviceIdentity, AccountErrorInfo> identity_of(const ClientIdentity& identity) {
    auto core = build_core_identity(identity);
    if (core) return *std::move(core);
    return fail(AccountErrorInfo{AccountErrorKind::DecodeError, core.error().code, core.error().message});
}

std::expected<AccountHost, AccountErrorInfo> register_host(const AccountSession& session,
                                                           const ClientIdentity& identity,
                                                           const std::optional<std::string>& device_label,
                                                           bool online,
                                                           const std::optional<std::string>& totp_code) {
    TRY(const transport::DeviceIdentity host, identity_of(identity));
    Account account(into_core(session));
    const auto registered = register_account_host_with_totp(account, host, device_label, online, totp_code);
    if (!registered) return fail(from_core(registered.error()));
    return from_core<AccountHost>(*registered);
}

std::optional<UpdateInfo> fetch_update_info(const std::string& base_url) {
    constexpr std::size_t kMaxManifestSize = 65536;
    const base::HttpRequest request{.url = base_url + update_manifest_path(platform::kPlatformKey),
                                    .timeout = 8s,
                                    .reply_limit = kMaxManifestSize};
    const auto reply = account_http_client().send(request);
    if (!reply && reply.error().kind == base::HttpError::Kind::ReplyTooLong) {
        fmt::print(stderr, "[Quillomar][update] manifest response exceeds {} byte cap — ignoring\n",
                   kMaxManifestSize);
    }
    if (!reply || !reply->ok()) return std::nullopt;
    const bool reported_floor = observe_host_floor_from_manifest_body(reply->body);
    auto info = base::read_json<UpdateInfo>(reply->body);
    if (info) return *std::move(info);
    if (!reported_floor) {
        fmt::print(stderr,
                   "[Quillomar][update] manifest body did not parse ({}); no update information taken from "
                   "it\n",
                   info.error());
    }
    return std::nullopt;
}

std::string_view text_of(UpdateVerdict::Kind verdict) {
    switch (verdict) {
        case UpdateVerdict::Kind::UpToDate: return "up_to_date";
        case UpdateVerdict::Kind::UpdateAvailable: return "update_available";
        case UpdateVerdict::Kind::BelowMinimum: return "below_minimum";
        default: return "unknown";
    }
}

}  // namespace

AccountResult<AccountSession> account_login(const std::string& base_url, const std::string& email,
                                            const std::string& password,
                                            const std::optional<std::string>& totp_code, bool remember_me,
                                            const std::optional<std::string>&) {
    return session_of(Account::login(base_url, email, password, totp_code, remember_me));
}

AccountResult<TotpLoginChallenge> account_start_totp_login(const std::string& base_url,
                                                           const std::string& email,
                                                           const std::string& password, bool remember_me) {
    TRY(auto challenge, Account::start_totp_login(base_url, email, password, remember_me));
    return from_core<TotpLoginChallenge>(challenge);
}

AccountResult<AccountSession> account_totp_verify(const std::string& base_url,
                                                  const std::string& access_token, const std::string& code,
                                                  const std::optional<std::string>&) {
    return session_of(Account::verify_totp_login(base_url, access_token, code));
}

AccountResult<MfaSetup> account_totp_enroll(const std::string& base_url, const std::string& access_token) {
    TRY(auto setup, Account::enroll_totp(base_url, access_token));
    return from_core<MfaSetup>(setup);
}

AccountResult<AccountSession> account_totp_activate(const std::string& base_url,
                                                    const std::string& access_token, const std::string& code,
                                                    const std::optional<std::string>&) {
    return session_of(Account::activate_totp(base_url, access_token, code));
}

AccountResult<AccountSession> account_refresh(const AccountSession& session) {
    Account account(into_core(session));
    TRY_DO(account.refresh());
    return from_core(account.session());
}

Outcome<AccountError> account_change_password(const AccountSession& session,
                                              const std::string& current_password,
                                              const std::string& new_password) {
    return Account(into_core(session)).change_password(current_password, new_password);
}

Outcome<AccountError> account_logout(const AccountSession& session) {
    SigningSessions::instance().forget_unlocked_keys();
    return Account(into_core(session)).logout();
}

UpdateCheckResult account_check_for_update(const AccountSession& session) {
    UpdateCheckResult result{.status = "unknown", .current_version = std::string(base::kVersion)};
    const auto info = fetch_update_info(normalize_base_url(session.base_url));
    if (!info) return result;
    const std::string_view platform_key = platform::kPlatformKey;
    result.status = text_of(classify_update_on(base::kVersion, *info, platform_key).kind);
    result.latest_version = info->latest;
    result.min_supported_version = info->min_supported;
    if (!version_is_older(info->latest, base::kVersion)) {
        result.download_url = download_url_for_release(info->download_url, info->latest, platform_key);
    }
    result.release_notes_url = trusted_release_notes_url(info->release_notes_url);
    result.force_update = info->force_update;
    return result;
}

AccountResult<std::vector<DeviceListItem>> account_list_devices(const AccountSession& session) {
    TRY(const DeviceListResponse listed, Account(into_core(session)).list_devices());
    std::vector<DeviceListItem> devices;
    devices.reserve(listed.items.size());
    for (const auto& device : listed.items) devices.push_back(from_core<DeviceListItem>(device));
    return devices;
}

AccountResult<bool> account_can_connect(const AccountSession& session, const std::string& device_id) {
    const auto answer = Account(into_core(session)).can_connect_details(device_id);
    if (answer) return answer->allowed;
    if (answer.error().kind == AccountError::Kind::Forbidden) return false;
    return fail(answer.error());
}

AccountResult<DeviceRecord> account_register_device(const AccountSession& session, const std::string&,
                                                    const std::string& hostname, const std::string& os,
                                                    const std::optional<std::string>& os_version,
                                                    const std::string& client_version) {
    Account account(into_core(session));
    TRY(const auto device, register_device(account, {hostname, os, os_version, client_version}));
    return from_core<DeviceRecord>(device);
}

std::expected<AccountHost, AccountErrorInfo> account_register_host(
    const AccountSession& session, const ClientIdentity& identity,
    const std::optional<std::string>& device_label, bool online) {
    return register_host(session, identity, device_label, online, std::nullopt);
}

std::expected<AccountHost, AccountErrorInfo> account_register_host_with_totp(
    const AccountSession& session, const ClientIdentity& identity,
    const std::optional<std::string>& device_label, bool online, const std::string& totp_code) {
    return register_host(session, identity, device_label, online, std::string(base::trim(totp_code)));
}

std::expected<AccountController, AccountErrorInfo> account_register_controller(
    const AccountSession& session, const ClientIdentity& identity,
    const std::optional<std::string>& device_label) {
    if (const auto usable = require_controller_hardware(); !usable) {
        return fail(AccountErrorInfo{AccountErrorKind::ControllerCustody, usable.error().code,
                                     usable.error().message});
    }
    TRY(const transport::DeviceIdentity controller, identity_of(identity));
    Account account(into_core(session));
    const auto registered = register_account_controller(account, controller, device_label);
    if (!registered) return fail(from_core(registered.error()));
    return from_core<AccountController>(*registered);
}

}  // namespace quillomar::client::bridge
