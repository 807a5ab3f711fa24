#include "app/core/connect/connector.h"

#include <QElapsedTimer>

#include "app/core/account/account_session_manager.h"
#include "app/core/account/controller_capability_store.h"
#include "app/core/account/key_storage_texts.h"
#include "app/core/account/service_error_text.h"
#include "app/core/common/app_logger.h"
#include "app/core/common/common_texts.h"
#include "app/core/common/coroutine.h"
#include "app/core/common/future_timeout.h"
#include "app/core/common/navigator.h"
#include "app/core/connect/account_hosts.h"
#include "app/core/session/session_registry.h"
#include "base/clock.h"
#include "base/http.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

constexpr Text kNotLoggedIn{u"Please sign in first", u"请先登录", u"請先登入"};
constexpr Text kEmptyId{u"Enter an access ID, a name or an address", u"请输入访问 ID、名称或地址",
                        u"請輸入存取 ID、名稱或位址"};
constexpr Text kDirectHostAmbiguous{
    u"An address works only while the account has one other computer. Click the computer, or enter its access ID.",
    u"仅当账号下只有一台其他电脑时才能使用地址。请点击该电脑，或输入其访问 ID。",
    u"只有帳號下僅有一台其他電腦時才能使用位址。請點一下該電腦，或輸入其存取 ID。"};
constexpr Text kThisComputer{u"That is this computer. Enter the access ID of another one.",
                             u"这是本机。请输入其他电脑的访问 ID。", u"這是本機。請輸入其他電腦的存取 ID。"};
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
constexpr Text kWaitingForPermission{u"%1 hasn't received this device's permission yet. Trying again…",
                                     u"%1 尚未收到本机的授权，正在重试…",
                                     u"%1 尚未收到本機的授權，正在重試…"};
constexpr Text kPermissionNotReceived{
    u"%1 still hasn't received this device's permission. Check that it is connected to the internet, then connect again.",
    u"%1 仍未收到本机的授权。请确认它已连接到互联网，然后重新连接。",
    u"%1 仍未收到本機的授權。請確認它已連線到網際網路，然後重新連線。"};
constexpr Text kPermissionMissing{
    u"This device has no permission to connect to %1. Request permission in the Trust Center, then connect again.",
    u"本机没有连接 %1 的权限。请在「信任中心」申请授权，然后重新连接。",
    u"本機沒有連線到 %1 的權限。請在「信任中心」申請授權，然後重新連線。"};
constexpr Text kAccessIdLookupFailed{u"Could not look up access ID %1: %2", u"无法查询访问 ID %1：%2",
                                     u"無法查詢存取 ID %1：%2"};

constexpr Text kRemoteControlOff{
    u"The person at the remote computer has ended the session and turned off remote control.",
    u"远程电脑的使用者结束了会话，并关闭了远程控制。", u"遠端電腦的使用者結束了工作階段，並關閉了遠端控制。"};
constexpr Text kSessionEnded{u"The session has ended.", u"会话已结束。", u"工作階段已結束。"};
constexpr Text kOtherSessionEnded{u"The session with %1 has ended. The home page shows the reason.",
                                  u"与 %1 的会话已结束。主页上会显示原因。",
                                  u"與 %1 的工作階段已結束。首頁會顯示原因。"};
constexpr Text kOpenedInBackground{u"The session with %1 is open.", u"与 %1 的会话已打开。",
                                   u"與 %1 的工作階段已開啟。"};
constexpr Text kShow{u"Show", u"显示", u"顯示"};
constexpr Text kNotAuthorizedTitle{u"This device is not authorized", u"本机尚未获得授权",
                                   u"本機尚未取得授權"};
constexpr Text kOpenTrustCenter{u"Open Trust Center", u"打开信任中心", u"開啟信任中心"};

constexpr std::chrono::milliseconds kVerdictTime{4000};
constexpr std::chrono::milliseconds kVerdictPause{250};
/// Hosts refuse a controller for this long after their user has ended its session.
constexpr std::chrono::minutes kRefusedAfterDismissal{10};

ConnectRequest request_for(const bridge::DeviceListItem& device) {
    return {.target = target_of_device_item(device),
            .label = QString::fromStdString(device.hostname),
            .device = device};
}

LocalizedText cap_reached(const SessionRegistry& sessions) {
    const std::size_t cap = sessions.session_cap();
    return cap == 1 ? LocalizedText(kOneSession) : LocalizedText(kTooManySessions, {QString::number(cap)});
}

}  // namespace

Connector::Connector(Library& library, AccountSessionManager& account, ControllerCapabilityStore& hardware,
                     SessionRegistry& sessions, Navigator& navigator)
    : dialer(library, account),
      library_(library),
      account_(account),
      hardware_(hardware),
      sessions_(sessions),
      navigator_(navigator) {
    connect(&account, &AccountSessionManager::signed_out, this, [this] {
        known = {};
        limiter_ = {};
    });
}

std::optional<RequestContext> Connector::request_context() const {
    if (!account_.session()) return std::nullopt;
    return RequestContext{*account_.session(), account_.session_generation(), sessions_.detach_generation(),
                          account_.controller_keys.wipe_count()};
}

bool Connector::is_tab_open(const ConnectRequest& request) const {
    if (!request.tab) return true;
    return sessions_.find(*request.tab) && !sessions_.is_closing(*request.tab);
}

QFuture<ConnectOutcome> Connector::connect_to_target(const QString& typed) {
    return connect_to({.target = normalize_target(typed), .label = typed.trimmed()});
}

QFuture<ConnectOutcome> Connector::connect_to_device(const bridge::DeviceListItem& device) {
    return connect_to(request_for(device));
}

bool Connector::is_connecting_to(const bridge::DeviceListItem& device) const {
    return sessions_.is_connecting(target_of_device_item(device));
}

QFuture<ConnectOutcome> Connector::connect_again(const EndedSession& ended) {
    if (const auto* const device = find_device_item_by_target(known.devices, ended.target))
        return connect_to_device(*device);
    return connect_to({.target = ended.target, .label = ended.label});
}

QFuture<ConnectOutcome> Connector::connect_to(ConnectRequest request) {
    const auto request_context = this->request_context();
    if (!request_context) {
        navigator_.show_notice(kNotLoggedIn);
        navigator_.show(Page::SignIn);
        co_return ConnectOutcome::Stop;
    }
    if (request.target.isEmpty()) {
        navigator_.show_notice(kEmptyId);
        co_return ConnectOutcome::Stop;
    }
    const auto hardware = co_await hardware_.controller_hardware_status_cached();
    if (!is_current(*request_context)) co_return ConnectOutcome::Stop;
    if (!hardware.available) {
        log_warn("connect",
                 "connect refused before dialing: controller hardware unavailable reason=" + hardware.reason);
        navigator_.show_notice(controller_hardware_reason_text(hardware.reason));
        co_return ConnectOutcome::Stop;
    }
    if (!request.device) {
        if (const auto access_id = access_id_of(request.target))
            co_return co_await resolve_access_id(*access_id, *request_context);
        const auto called = devices_of_name(known.devices, request.target);
        if (!called.empty()) {
            request = request_for(called.front());
            if (request.target.isEmpty() || called.size() > 1) {
                navigator_.show_notice(request.target.isEmpty()
                                           ? LocalizedText(kNoConnectableHost)
                                           : LocalizedText(kSeveralOfThisName, {request.label}));
                co_return ConnectOutcome::Stop;
            }
        }
    }
    co_return co_await connect_to_host(request, *request_context);
}

QFuture<ConnectOutcome> Connector::resolve_access_id(QString access_id, RequestContext request_context) {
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
        if (!is_current(request_context)) co_return ConnectOutcome::Stop;
        host = read_account_host(reply);
    }

    const QString host_id = host ? normalize_target(QString::fromStdString(host->host_id)) : QString();
    if (!is_device_id(host_id)) {
        const bool not_found = host || host.error().status == 404 || host.error().error == "host_not_found";
        const std::string why = not_found ? "" : host.error().text();
        log_warn("connect",
                 "access id " + number + " not resolved " + (not_found ? "not_found" : "error=" + why));
        navigator_.show_notice(
            not_found ? LocalizedText(kAccessIdNotFound, {access_id})
                      : LocalizedText(kAccessIdLookupFailed,
                                      {access_id, service_error_text(host.error()).to_string()}));
        co_return ConnectOutcome::Stop;
    }
    ConnectRequest request{.target = host_id,
                           .label = QString::fromStdString(host->device_label.value_or(number))};
    if (const auto* const device = find_device_item_by_target(known.devices, host_id))
        request = request_for(*device);
    co_return co_await connect_to_host(request, request_context);
}

QFuture<ConnectOutcome> Connector::connect_to_host(ConnectRequest request, RequestContext request_context) {
    if (is_direct_address(request.target)) {
        request.direct_address = request.target;
        request.target = resolve_direct_host_id(known, request.device ? &*request.device : nullptr);
        if (request.target.isEmpty()) {
            navigator_.show_notice(kDirectHostAmbiguous);
            co_return ConnectOutcome::Stop;
        }
    }
    if (known.own_ids.contains(request.target.toStdString())) {  // it would show itself, and its own input
        navigator_.show_notice(kThisComputer);
        co_return ConnectOutcome::Stop;
    }
    limiter_.clear_reconnect_history(request.target);
    const auto is_closing = [&] {
        const int open = sessions_.index_of_target(request.target);
        return open >= 0 && sessions_.is_closing(sessions_.tabs()[open].id);
    };
    while (is_closing()) co_await QtFuture::connect(&sessions_, &SessionRegistry::changed);
    if (!is_current(request_context)) co_return ConnectOutcome::Stop;
    if (show_open_tab(request.target)) co_return ConnectOutcome::Connected;
    if (sessions_.is_cap_reached()) {
        navigator_.show_notice(cap_reached(sessions_));
        co_return ConnectOutcome::Stop;
    }
    if (!sessions_.begin_connecting(request.target)) co_return ConnectOutcome::Stop;
    DialResult dial_result = co_await dial(request, request_context);
    if (!dial_result && dial_result.error().rejected_by_host)
        dial_result = co_await wait_for_permission(request, request_context, dial_result.error());
    end_connecting(request.target, request_context);
    if (dial_result) co_return open_tab(request, *dial_result);
    show_refusal(dial_result.error());
    co_return dial_result.error().outcome;
}

/// Returns a session only if the user who has requested it is still signed in. Otherwise, ends it.
QFuture<DialResult> Connector::dial(ConnectRequest request, RequestContext request_context) {
    const std::uint64_t started_at = base::unix_time_us();
    const DialResult session = co_await dialer.dial(request, request_context);
    if (!session) co_return session;
    if (!sessions_.is_current_detach_generation(request_context.detach_generation, *session))
        co_return fail(Refusal());
    if (!is_current(request_context)) {
        sessions_.disconnect_detached_session(*session);
        co_return fail(Refusal());
    }
    warn_host_version_once_per_day(request.target, started_at);
    co_return session;
}

/// Waits for the host's version, which the library finds out only after the session has started.
QFuture<void> Connector::warn_host_version_once_per_day(QString target, std::uint64_t started_at) {
    const std::int64_t generation = account_.session_generation();
    std::optional<HostVersionVerdict> verdict;
    QElapsedTimer time;
    time.start();
    while (!verdict) {
        const auto snapshot = co_await library_.ask<call::connection_diagnostics_snapshot_json>();
        verdict = parse_host_version_verdict(snapshot.value_or(""), target, started_at);
        if (!verdict && time.hasExpired(kVerdictTime.count())) co_return;
        if (!verdict) co_await delay(kVerdictPause);
    }
    if (verdict->refused || generation != account_.session_generation()) co_return;
    if (!host_versions_.mark_host_version_warned(target, QDate::currentDate())) co_return;
    navigator_.show_notice(
        Notice{.text = host_version_too_old_text(verdict), .time = std::chrono::seconds(10)});
}

/// Right after an approval, hosts still refuse this device. Connects again until the host has received the
/// permission.
QFuture<DialResult> Connector::wait_for_permission(ConnectRequest request, RequestContext request_context,
                                                   Refusal refusal) {
    const auto permission = co_await read_permission();
    if (!is_current(request_context)) co_return fail(Refusal());
    if (permission == ControlPermission::Missing)
        refusal.text = LocalizedText(kPermissionMissing, {request.label});
    DialResult dial_result = fail(refusal);
    if (permission != ControlPermission::Active) co_return dial_result;

    navigator_.show_notice({.text = {kWaitingForPermission, {request.label}},
                            .time = std::chrono::duration_cast<std::chrono::seconds>(permission_timeout)});
    const int notice = navigator_.notices();
    dial_result = co_await dial_until_permitted(request, request_context, dial_result);
    if (notice == navigator_.notices()) navigator_.dismiss_notice();
    if (!is_current(request_context)) co_return fail(Refusal());
    if (!dial_result && dial_result.error().rejected_by_host)
        dial_result.error().text = LocalizedText(kPermissionNotReceived, {request.label});
    co_return dial_result;
}

/// Repeats an attempt that the host has rejected until the host has received the account's permissions, which
/// takes up to 30 seconds.
QFuture<DialResult> Connector::dial_until_permitted(ConnectRequest request, RequestContext request_context,
                                                    DialResult dial_result) {
    QElapsedTimer time;
    time.start();
    while (!dial_result && dial_result.error().rejected_by_host &&
           !time.hasExpired(permission_timeout.count())) {
        co_await delay(permission_pause);
        if (!is_current(request_context) || !is_tab_open(request)) break;
        dial_result = co_await dial(request, request_context);
    }
    co_return dial_result;
}

void Connector::show_refusal(const Refusal& refusal) {
    if (refusal.text.empty()) return;
    if (refusal.rejected_by_host) {
        show_not_authorized_dialog(refusal.text);
    } else if (refusal.failure) {
        Q_EMIT failed(*refusal.failure);
    } else {
        navigator_.show_notice(refusal.text);
    }
}

QFuture<void> Connector::show_not_authorized_dialog(LocalizedText text) {
    const std::int64_t generation = account_.session_generation();
    const Question question{
        .title = kNotAuthorizedTitle, .text = text, .yes = kOpenTrustCenter, .no = kCancel};
    const bool open = co_await navigator_.ask(question);
    if (open && generation == account_.session_generation()) navigator_.show(Page::TrustCenter);
}

/// Returns false if there is no tab for the target.
bool Connector::show_open_tab(const QString& target) {
    const int open = sessions_.index_of_target(target);
    if (open < 0) return false;
    sessions_.select_session_index(open);
    navigator_.show(Page::Sessions);
    return true;
}

ConnectOutcome Connector::open_tab(const ConnectRequest& request, std::int64_t session) {
    SessionTab tab{.session = session, .label = request.label, .target = request.target};
    if (request.device) tab.platform = QString::fromStdString(request.device->os);
    // The user may have opened another session since the request. It stays active, because otherwise what
    // they are typing would reach this computer.
    const bool in_background =
        !navigator_.pages().empty() && navigator_.pages().back() == Page::Sessions && sessions_.active();
    const auto opened = sessions_.open_session_tab(std::move(tab), in_background);
    if (opened != SessionOpenResult::Opened) sessions_.disconnect_detached_session(session);
    if (opened == SessionOpenResult::CapReached) {
        navigator_.show_notice(cap_reached(sessions_));
        return ConnectOutcome::Stop;
    }
    if (!in_background) {
        navigator_.show(Page::Sessions);
        return ConnectOutcome::Connected;
    }
    navigator_.show_notice({.text = {kOpenedInBackground, {request.label}},
                            .time = std::chrono::seconds(10),
                            .action = kShow,
                            .run = [this, target = request.target] { show_open_tab(target); }});
    return ConnectOutcome::Connected;
}

/// Removes the mark that is_connecting() returns, except after a sign-out: a newer connection may have set it
/// again.
void Connector::end_connecting(const QString& target, const RequestContext& request_context) {
    if (request_context.detach_generation == sessions_.detach_generation()) sessions_.end_connecting(target);
}

QFuture<bool> Connector::reconnect_session_tab(std::int64_t id) {
    const auto request_context = this->request_context();
    const SessionTab* const found = sessions_.find(id);
    if (!request_context || !found) co_return false;
    ConnectRequest request{.target = found->target, .label = found->label, .tab = id};
    const std::int64_t lost = found->session;
    if (sessions_.is_connecting(request.target)) co_return true;
    if (!limiter_.allow_reconnect_start(request.target, std::chrono::steady_clock::now())) co_return false;

    sessions_.begin_connecting(request.target);
    bool is_marked = true;
    const auto unmark = [&] {
        if (std::exchange(is_marked, false)) end_connecting(request.target, *request_context);
    };
    const QObject watch;
    connect(&sessions_, &SessionRegistry::changed, &watch, [&] {
        if (!is_tab_open(request)) unmark();
    });
    const auto ended = library_.ask<call::session_disconnect>(lost);
    co_await with_timeout(sessions_.detached_session_timeout, ended);
    DialResult dial_result = fail(Refusal());
    for (std::size_t attempt = 0; attempt < reconnect_pauses.size();) {
        co_await delay(reconnect_pauses[attempt]);
        if (!is_tab_open(request)) break;
        dial_result = co_await dial(request, *request_context);
        if (!dial_result && dial_result.error().rejected_by_host) {
            const auto permission = co_await read_permission();
            if (permission == ControlPermission::Missing) {
                dial_result.error().text = LocalizedText(kPermissionMissing, {request.label});
                break;
            }
        }
        // A host that has lost its network, too, rejects all controllers at first.
        dial_result = co_await dial_until_permitted(request, *request_context, dial_result);
        if (dial_result || dial_result.error().outcome != ConnectOutcome::Failed) break;
        if (dial_result.error().is_offline) {
            co_await delay(offline_pause);
        } else {
            ++attempt;
        }
    }
    unmark();
    if (!dial_result) {
        end_tab(id, dial_result.error());
    } else if (!sessions_.renew_session(id, *dial_result)) {
        sessions_.disconnect_detached_session(*dial_result);
    }
    co_return true;
}

void Connector::end_tab_without_remote_control(std::int64_t tab) {
    if (const SessionTab* const found = sessions_.find(tab))
        sessions_.disconnect_detached_session(found->session);
    end_tab(tab, {.text = kRemoteControlOff});
}

void Connector::reset_reconnect_limit(std::int64_t tab) {
    if (const SessionTab* const found = sessions_.find(tab)) limiter_.clear_reconnect_history(found->target);
}

/// The home page shows why the session has ended. If the user is looking at another one, a notice does, too.
void Connector::end_tab(std::int64_t tab, const Refusal& refusal) {
    const SessionTab* const found = sessions_.find(tab);
    if (!found || sessions_.is_closing(tab)) return;
    const bool was_active = found == sessions_.active();
    const QString label = found->label;
    const QString details = refusal.failure ? QString::fromStdString(refusal.failure->detail) : QString();
    const bool is_refused = refusal.failure && refusal.failure->kind == ConnectFailureKind::HostDismissed;
    sessions_.remove_ended_session(tab, refusal.text.empty() ? LocalizedText(kSessionEnded) : refusal.text,
                                   details, is_refused ? kRefusedAfterDismissal : std::chrono::minutes(0));
    if (navigator_.pages().empty() || navigator_.pages().back() != Page::Sessions) return;
    if (was_active) {
        navigator_.show(Page::Home);
    } else {
        navigator_.show_notice({.text = {kOtherSessionEnded, {label}}, .time = std::chrono::seconds(10)});
    }
}

}  // namespace quillomar::app
