#include "app/core/home/device_list.h"

#include "app/core/account/account_dialogs.h"
#include "app/core/account/account_errors.h"
#include "app/core/account/account_session_manager.h"
#include "app/core/account/registration.h"
#include "app/core/account/service_error_text.h"
#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "app/core/common/future_timeout.h"
#include "app/core/connect/account_hosts.h"
#include "app/core/home/token_expiry.h"
#include "base/environment.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

constexpr Text kPendingApproval{u"This device is registered and awaiting administrator approval",
                                u"本机已注册，正在等待管理员批准", u"本機已註冊，正在等待管理員核准"};
constexpr Text kOwnershipConflict{
    u"This device already belongs to another account and cannot be bound to the current one",
    u"此设备已属于其他账号，无法绑定到当前账号", u"此裝置已屬於其他帳號，無法綁定至目前的帳號"};
constexpr Text kQuotaExceeded{u"Device limit reached. Please contact your administrator.",
                              u"设备数量已达上限，请联系管理员。", u"裝置數量已達上限，請聯絡管理員。"};
constexpr Text kNotRegisteredNow{
    u"Automatic registration of this device failed for now; the device list still comes from the account",
    u"本机暂时未能自动注册；设备列表仍来自当前账号", u"本機暫時未能自動註冊；裝置清單仍來自目前的帳號"};
constexpr Text kNotRegistered{u"Automatic registration of this device failed", u"本机自动注册失败",
                              u"本機自動註冊失敗"};

/// Returns true if this computer is or was a host. It is then registered under the host's id.
bool has_host_id() {
    std::error_code ignored;
    return std::filesystem::exists(base::state_folder().value_or(".") / "host.key", ignored);
}

LocalizedText registration_notice_text(const std::optional<DeviceRegistrationResult>& registration) {
    using State = DeviceRegistrationResult::State;
    if (!registration) return {};
    switch (registration->state) {
        case State::Registered: return {};
        case State::PendingApproval: return kPendingApproval;
        case State::OwnershipConflict:
            // The panel for this device explains what it means that a host belongs to another account.
            return has_host_id() ? LocalizedText() : kOwnershipConflict;
        case State::QuotaExceeded: return kQuotaExceeded;
        case State::NetworkError: return kNotRegisteredNow;
        case State::Failed: break;
    }
    return kNotRegistered;
}

bool has_expired(const AccountApiError& error) {
    return error.session_ended() || is_session_expired_message(error.error);
}

}  // namespace

DeviceList::DeviceList(Library& library, AccountSessionManager& account, AccountDialogs& dialogs,
                       Registration& registration)
    : library_(library), account_(account), dialogs_(dialogs), registration_(registration) {
    connect(&account_, &AccountSessionManager::signed_out, this, &DeviceList::forget);
}

QFuture<void> DeviceList::load_device_list() {
    if (!account_.session()) return QtFuture::makeReadyFuture();
    loading_ = true;
    error_ = registration_notice_ = {};
    account_.required_update.offer_again();
    Q_EMIT changed();
    return refresh_in_background();
}

QFuture<void> DeviceList::refresh_in_background() {
    if (!account_.session()) return QtFuture::makeReadyFuture();
    return load_.run(account_.session_generation(), [this] { return load(); });
}

QFuture<void> DeviceList::load() {
    const std::int64_t generation = account_.session_generation();
    auto answers = co_await with_timeout(timeout, request_all());
    if (generation != account_.session_generation()) co_return;
    if (!answers) {
        log_warn("device", "list not loaded: the account service doesn't respond");
        co_return end_load(kDevicesNotLoaded);
    }
    auto& devices = answers->devices;
    auto& hosts = answers->hosts;
    account_.handle_account_bridge_error(devices.error, generation);
    if (account_.note_client_version_unsupported(devices.error) ||
        (!hosts && account_.required_update.upgrade_required())) {
        end_load(kVersionNoLongerSupported);
    } else if ((devices.error && is_session_expired_error(*devices.error)) ||
               (!hosts && has_expired(hosts.error()))) {
        dialogs_.sign_out_here(kSessionExpired);
    } else if (!hosts) {
        end_load(kDevicesNotLoaded);
    } else if (devices.error) {
        log_warn("device", "list not loaded: " + devices.error->code, devices.error->message);
        end_load(kDevicesNotLoaded);
    } else {
        std::erase_if(devices.devices,
                      [&](const auto& device) { return answers->own_ids.contains(device.palvenor_id); });
        known_ = {
            .devices = std::move(devices.devices), .hosts = *std::move(hosts), .own_ids = answers->own_ids};
        registration_notice_ = registration_notice_text(answers->registration);
        end_load({});
        Q_EMIT loaded();
    }
}

QFuture<DeviceList::Answers> DeviceList::request_all() {
    Answers answers;
    const auto fresh = co_await session_with_fresh_token(account_);
    if (!fresh) {
        answers.hosts = fail(fresh.error());
        co_return answers;
    }
    // Send all requests at the same time, because each one takes a round trip to the service.
    const auto devices = library_.ask<call::account_list_devices>(*fresh);
    const auto hosts = account_.authorized_request("GET", "/api/me/hosts");
    const auto registration = registration_.register_device_once();
    answers.devices = co_await devices;
    answers.hosts = read_account_hosts(co_await hosts);
    // The list is complete without it, so a slow registration doesn't delay it.
    const auto registered = with_timeout(std::chrono::milliseconds(500), registration);
    answers.registration = (co_await registered).value_or(std::nullopt);
    answers.own_ids = co_await ids_of_this_computer();
    co_return answers;
}

/// Returns the ids under which the account may list this computer. They come from the key files, because the
/// registration may still be in progress.
QFuture<std::set<std::string>> DeviceList::ids_of_this_computer() {
    const auto folder = base::state_folder().value_or(".");
    // Earlier versions used device.key for all accounts, so it can also be registered for an account that has
    // its own device key now.
    const std::vector<std::string> keys = {account_.controller_keys.device_key_file(), folder / "device.key",
                                           folder / "host.key"};
    std::set<std::string> ids{registration_.this_device_id()};
    for (const std::string& key : keys) {
        const auto loaded = co_await library_.ask<call::client_identity_load>(key);
        if (loaded.identity) ids.insert(loaded.identity->device_id);
    }
    ids.erase("");
    co_return ids;
}

void DeviceList::end_load(LocalizedText error) {
    const bool in_background = !std::exchange(loading_, false);
    if (in_background && !error.empty()) return;
    error_ = std::move(error);
    Q_EMIT changed();
}

void DeviceList::forget() {
    known_ = {};
    loading_ = false;
    error_ = registration_notice_ = {};
    Q_EMIT changed();
}

}  // namespace quillomar::app
