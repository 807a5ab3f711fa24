#include "app/core/connect/connector.h"

#include "app/core/account/account_session_manager.h"
#include "app/core/account/controller_capability_store.h"
#include "app/core/account/key_storage_texts.h"
#include "app/core/account/service_error_text.h"
#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "app/core/common/stage.h"
#include "app/core/common/within.h"
#include "app/core/connect/account_hosts.h"
#include "app/core/session/session_registry.h"
#include "base/http.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

constexpr Text kNotLoggedIn{u"Please sign in first", u"请先登录", u"請先登入"};
constexpr Text kEmptyId{u"Enter the peer device ID", u"请输入对方设备 ID", u"請輸入對方裝置 ID"};
constexpr Text kDirectHostAmbiguous{
    u"Make sure the account has exactly one trusted host, or start a LAN direct connection from the device list",
    u"请确保账号下只有一台受信任的主机，或从设备列表发起局域网直连",
    u"請確保帳號下只有一台受信任的主機，或從裝置清單發起區域網路直連"};
constexpr Text kSeveralOfThisName{
    u"Several devices are called %1. Choose one in the device list, or enter its access ID.",
    u"有多台设备名为 %1。请在设备列表中选择，或输入其访问 ID。",
    u"有多台裝置名為 %1。請在裝置清單中選擇，或輸入其存取 ID。"};
constexpr Text kTooManySessions{u"You can keep up to %1 remote sessions open at once.",
                                u"最多可同时打开 %1 个远程会话。", u"最多可同時開啟 %1 個遠端工作階段。"};
constexpr Text kOneSession{u"You can keep one remote session open at a time.", u"同时只能打开 1 个远程会话。",
                           u"同時只能開啟 1 個遠端工作階段。"};
constexpr Text kAccessIdNotFound{
    u"No device with access ID %1 was found in this account's device list. Check the number, or make sure that device is signed in to the same account.",
    u"在此账号的设备列表中找不到访问 ID 为 %1 的设备。请核对号码，或确认该设备已登录同一账号。",
    u"在此帳號的裝置清單中找不到存取 ID 為 %1 的裝置。請核對號碼，或確認該裝置已登入同一帳號。"};
constexpr Text kAccessIdLookupFailed{u"Could not look up access ID %1: %2", u"无法查询访问 ID %1：%2",
                                     u"無法查詢存取 ID %1：%2"};

Words cap_reached(const SessionRegistry& sessions) {
    const std::size_t cap = sessions.session_cap();
    return cap == 1 ? Words(kOneSession) : Words(kTooManySessions, {QString::number(cap)});
}

}  // namespace

Connector::Connector(Library& library, AccountSessionManager& account, ControllerCapabilityStore& hardware,
                     SessionRegistry& sessions, Stage& stage)
    : library_(library), account_(account), hardware_(hardware), sessions_(sessions), stage_(stage) {
    connect(&account, &AccountSessionManager::signed_out, this, [this] {
        known = {};
        limiter_ = {};
    });
}

std::optional<Connector::Asker> Connector::asker() const {
    if (!account_.session()) return std::nullopt;
    return Asker{*account_.session(), account_.session_generation(), sessions_.detach_generation(),
                 account_.controller_keys.wipes()};
}

bool Connector::is_current(const Asker& asker) const {
    return asker.generation == account_.session_generation();
}

bool Connector::is_wanted(const Wish& wish) const {
    if (!wish.tab) return true;
    return sessions_.find(*wish.tab) && !sessions_.is_closing(*wish.tab);
}

QFuture<ConnectOutcome> Connector::connect_to_target(const QString& typed) {
    return connect_to({.target = as_target(typed), .label = typed.trimmed()});
}

QFuture<ConnectOutcome> Connector::connect_to_device(bridge::DeviceListItem device) {
    return connect_to({.target = target_of_device_item(device),
                       .label = QString::fromStdString(device.hostname),
                       .device = device});
}

bool Connector::is_connecting_to(const bridge::DeviceListItem& device) const {
    return sessions_.is_connecting(target_of_device_item(device));
}

QFuture<ConnectOutcome> Connector::connect_to(Wish wish) {
    const auto asker = this->asker();
    if (!asker) {
        stage_.tell(kNotLoggedIn);
        stage_.show(Page::SignIn);
        co_return ConnectOutcome::Stop;
    }
    if (wish.target.isEmpty()) {
        stage_.tell(kEmptyId);
        co_return ConnectOutcome::Stop;
    }
    const auto hardware = co_await hardware_.controller_hardware_status_cached();
    if (!is_current(*asker)) co_return ConnectOutcome::Stop;
    if (!hardware.available) {
        log_warn("connect",
                 "connect refused before dialing: controller hardware unavailable reason=" + hardware.reason);
        stage_.tell(controller_hardware_reason_text(hardware.reason));
        co_return ConnectOutcome::Stop;
    }
    if (!wish.device) {
        if (const auto access_id = access_id_of(wish.target))
            co_return co_await resolve_access_id(*access_id, *asker);
        const auto called = devices_of_name(known.devices, wish.target);
        if (!called.empty()) {
            wish.device = called.front();
            wish.target = target_of_device_item(called.front());
            if (wish.target.isEmpty() || called.size() > 1) {
                stage_.tell(wish.target.isEmpty() ? Words(kNoConnectableHost)
                                                  : Words(kSeveralOfThisName, {wish.label}));
                co_return ConnectOutcome::Stop;
            }
        }
    }
    co_return co_await connect_to_host(wish, *asker);
}

QFuture<ConnectOutcome> Connector::resolve_access_id(QString access_id, Asker asker) {
    const std::string number = access_id.toStdString();
    const auto listed = std::ranges::find_if(known.hosts, [&](const PortalHostRecord& host) {
        return host.display_id == number && is_device_id(QString::fromStdString(host.host_id));
    });
    ApiResult<PortalHostRecord> host;
    if (listed != known.hosts.end()) {
        host = *listed;
    } else {
        const std::string path = "/api/me/hosts/by-display-id/" + base::url_escaped(number);
        const auto reply = co_await account_.authorized_request("GET", path);
        if (!is_current(asker)) co_return ConnectOutcome::Stop;
        host = read_account_host(reply);
    }

    const QString host_id = host ? as_target(QString::fromStdString(host->host_id)) : QString();
    if (!is_device_id(host_id)) {
        const bool not_found = host || host.error().status == 404 || host.error().error == "host_not_found";
        const std::string why = not_found ? "" : host.error().text();
        log_warn("connect",
                 "access id " + number + " not resolved " + (not_found ? "not_found" : "error=" + why));
        stage_.tell(not_found
                        ? Words(kAccessIdNotFound, {access_id})
                        : Words(kAccessIdLookupFailed, {access_id, service_error_text(host.error()).now()}));
        co_return ConnectOutcome::Stop;
    }
    Wish wish{.target = host_id, .label = QString::fromStdString(host->device_label.value_or(number))};
    if (const auto* const device = find_device_item_by_target(known.devices, host_id)) {
        wish = {.target = target_of_device_item(*device),
                .label = QString::fromStdString(device->hostname),
                .device = *device};
    }
    co_return co_await connect_to_host(wish, asker);
}

QFuture<ConnectOutcome> Connector::connect_to_host(Wish wish, Asker asker) {
    if (is_direct_address(wish.target)) {
        wish.direct_address = wish.target;
        wish.target = resolve_direct_host_id(known, wish.device ? &*wish.device : nullptr);
        if (wish.target.isEmpty()) {
            stage_.tell(kDirectHostAmbiguous);
            co_return ConnectOutcome::Stop;
        }
    }
    limiter_.clear_reconnect_history(wish.target);
    const auto is_closing = [&] {
        const int open = sessions_.index_of_target(wish.target);
        return open >= 0 && sessions_.is_closing(sessions_.tabs()[open].id);
    };
    while (is_closing()) co_await QtFuture::connect(&sessions_, &SessionRegistry::changed);
    if (!is_current(asker)) co_return ConnectOutcome::Stop;
    if (const int open = sessions_.index_of_target(wish.target); open >= 0) {
        sessions_.select_session_index(open);
        stage_.show(Page::Sessions);
        co_return ConnectOutcome::Connected;
    }
    if (sessions_.is_cap_reached()) {
        stage_.tell(cap_reached(sessions_));
        co_return ConnectOutcome::Stop;
    }
    if (!sessions_.begin_connecting(wish.target)) co_return ConnectOutcome::Stop;
    const Dialled dialled = co_await dial(wish, asker);
    end_connecting(wish.target, asker);
    co_return dialled ? open_tab(wish, *dialled) : dialled.error();
}

ConnectOutcome Connector::open_tab(const Wish& wish, std::int64_t session) {
    SessionTab tab{.session = session, .label = wish.label, .target = wish.target};
    if (wish.device) tab.platform = QString::fromStdString(wish.device->os);
    const auto opened = sessions_.open_session_tab(std::move(tab));
    if (opened != SessionOpenResult::Opened) sessions_.disconnect_detached_session(session);
    if (opened == SessionOpenResult::CapReached) {
        stage_.tell(cap_reached(sessions_));
        return ConnectOutcome::Stop;
    }
    stage_.show(Page::Sessions);
    return ConnectOutcome::Connected;
}

/// After a sign-out the mark is somebody else's.
void Connector::end_connecting(const QString& target, const Asker& asker) {
    if (asker.detach_generation == sessions_.detach_generation()) sessions_.end_connecting(target);
}

QFuture<bool> Connector::reconnect_session_tab(std::int64_t id) {
    const auto asker = this->asker();
    const SessionTab* const found = sessions_.find(id);
    if (!asker || !found) co_return false;
    Wish wish{.target = found->target, .label = found->label, .tab = id};
    const std::int64_t lost = found->session;
    if (sessions_.is_connecting(wish.target)) co_return true;
    if (!limiter_.allow_reconnect_start(wish.target, std::chrono::steady_clock::now())) co_return false;

    sessions_.begin_connecting(wish.target);
    bool is_marked = true;
    const auto unmark = [&] {
        if (std::exchange(is_marked, false)) end_connecting(wish.target, *asker);
    };
    const QObject watch;
    connect(&sessions_, &SessionRegistry::changed, &watch, [&] {
        if (!is_wanted(wish)) unmark();
    });
    const auto ended = library_.ask<call::session_disconnect>(lost);
    co_await within(sessions_.detached_session_timeout, ended);
    Dialled dialled = fail(ConnectOutcome::Failed);
    for (const auto& pause : reconnect_pauses) {
        co_await after(pause);
        if (!is_wanted(wish)) break;
        wish.show_failure = &pause == &reconnect_pauses.back();
        dialled = co_await dial(wish, *asker);
        if (dialled || dialled.error() != ConnectOutcome::Failed) break;
    }
    unmark();
    if (!dialled) {
        co_await sessions_.close_session_tab(id);
    } else if (!sessions_.renew_session(id, *dialled)) {
        sessions_.disconnect_detached_session(*dialled);
    }
    co_return true;
}

}  // namespace quillomar::app
