#include "app/core/connect/dialer.h"

#include <fmt/format.h>

#include <QElapsedTimer>
#include <cmath>

#include "app/core/account/account_session_manager.h"
#include "app/core/account/service_error_text.h"
#include "app/core/common/app_logger.h"
#include "app/core/common/connect_diagnostics.h"
#include "app/core/common/coroutine.h"
#include "app/core/common/logged_name.h"
#include "app/core/connect/connect_target.h"
#include "app/core/connect/host_version.h"
#include "base/clock.h"
#include "base/udp_socket.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

using Kind = ConnectFailureKind;

constexpr Text kNameNotFound{
    u"No device named %1 was found in this account. Check the name, or enter the device's 8-digit access ID.",
    u"在此账号中找不到名为 %1 的设备。请核对名称，或输入该设备的 8 位访问 ID。",
    u"在此帳號中找不到名為 %1 的裝置。請核對名稱，或輸入該裝置的 8 位數存取 ID。"};
constexpr Text kIdentityLoadFailed{
    u"Failed to load this device's identity: %1 (%2). Move that file elsewhere and connect again; this computer then counts as a new device.",
    u"无法加载本机身份：%1（%2）。请将该文件移到别处后重新连接；此后本机将视为新设备。",
    u"無法載入本機身分：%1（%2）。請將該檔案移到別處後重新連線；此後本機將視為新裝置。"};
constexpr Text kNotAuthorized{
    u"%1 refused this device: it is not yet authorized to connect to it. Ask the account owner to approve this device on the Device grants page of the portal, then connect again. The Trust Center shows this device's request status.",
    u"%1 拒绝了本机：本机尚未获得连接授权。请账号所有者在门户的「设备授权」页批准本机，然后重新连接。「信任中心」会显示本机的申请状态。",
    u"%1 拒絕了本機：本機尚未取得連線授權。請帳號擁有者在入口網站的「裝置授權」頁核准本機，然後重新連線。「信任中心」會顯示本機的申請狀態。"};

constexpr std::size_t kShownOfTarget = 8;

/// Rounds down to an even number, because video frames have even sides.
std::optional<std::int32_t> connect_view_size(double side) {
    constexpr std::int32_t kMinSide = 16;
    const auto pixels = static_cast<std::int32_t>(std::lround(side));
    if (pixels < kMinSide) return std::nullopt;
    return pixels & ~1;
}

/// Returns true if another attempt would fail in the same way.
bool is_final(Kind kind) {
    switch (kind) {
        case Kind::HostAuthorizationDenied:
        case Kind::HostUpgradeRequired:
        case Kind::HostBelowVersionFloor:
        case Kind::ControllerKeyUnusable:
        case Kind::ControllerKeyAuthCanceled:
        case Kind::ControllerHardwareUnavailable:
        case Kind::HostBusy:
        case Kind::HostDismissed:
        case Kind::WrongClock: return true;
        default: return false;
    }
}

/// Returns true if this computer could send to the address. Doesn't send anything.
bool has_route_to(std::string_view address) {
    return base::outbound_ip(*base::SocketAddress::parse(address)).has_value();
}

}  // namespace

Dialer::Dialer(Library& library, AccountSessionManager& account)
    : lacks_ipv4([] { return !has_route_to("192.0.2.1:1") && has_route_to("[2001:db8::1]:1"); }),
      library_(library),
      account_(account) {}

bool Dialer::is_current(const RequestContext& request_context) const {
    return request_context.generation == account_.session_generation();
}

QFuture<DialResult> Dialer::dial(ConnectRequest request, RequestContext request_context) {
    if (!is_device_id(request.target) && request.direct_address.isEmpty()) {
        const auto refused = co_await check_account_access(request, request_context);
        if (refused) co_return fail(*refused);
    }
    // Each account has its own keys.
    const auto profile = co_await account_.require_profile();
    if (!is_current(request_context)) co_return fail(Refusal());
    if (!profile) co_return fail(co_await failed_request(request, request_context, profile.error()));
    const auto identity = co_await load_identity(request.target);
    if (!identity) co_return fail(identity.error());
    const auto pop_selector = co_await library_.ask<call::pop_selector_config_dto_default>();
    if (!is_current(request_context)) co_return fail(Refusal());

    const std::uint64_t started_at = base::unix_time_us();
    bridge::ConnectParams params;
    params.host_id = request.target.toStdString();
    params.identity = *identity;
    if (!request.direct_address.isEmpty()) params.direct_addr = request.direct_address.toStdString();
    if (pop_selector) params.pop_selector = *pop_selector;
    params.client_time_ms = static_cast<std::int64_t>(started_at / 1000);
    params.preferred_width = connect_view_size(view_size.width());
    params.preferred_height = connect_view_size(view_size.height());
    params.connect_rv2_required = profile->connect_rv2_required;

    const auto result = co_await connect_in_two_attempts(params, request_context);
    if (!result.session || result.error) {
        if (!is_current(request_context)) co_return fail(Refusal());
        const auto refusal =
            co_await refusal_of(request, request_context, classify_connect_failure(result.error), started_at);
        co_return fail(refusal);
    }
    co_return result.session->id;
}

/// Asks the account service for permission to connect to a device that has no device id. Returns std::nullopt
/// if it is granted.
QFuture<std::optional<Refusal>> Dialer::check_account_access(ConnectRequest request,
                                                             RequestContext request_context) {
    const auto allowed = co_await library_.ask<call::account_can_connect>(request_context.account,
                                                                          request.target.toStdString());
    Refusal refusal;
    if (!is_current(request_context)) co_return refusal;
    if (allowed.value && !allowed.error) co_return std::nullopt;
    account_.handle_account_bridge_error(allowed.error, request_context.generation);
    if (account_.note_client_version_unsupported(allowed.error)) {
        refusal.text = kVersionNoLongerSupported;
        co_return refusal;
    }
    log_warn("connect", fmt::format("connect refused before dialing: account ACL code={} host={}",
                                    allowed.error ? allowed.error->code : "acl_denied",
                                    request.target.left(kShownOfTarget).toStdString()));
    const bool is_listed = request.device || request.tab;
    if (allowed.error ? allowed.error->code == "not_found" : !is_listed) {
        refusal.text = LocalizedText(kNameNotFound, {request.label});
    } else if (allowed.error) {
        const AccountApiError error{.error = allowed.error->code};
        refusal = co_await failed_request(request, request_context, error);
    } else {
        const bridge::ConnectErrorInfo denied{bridge::ConnectErrorKind::AuthorizationDenied, "acl_denied",
                                              "account ACL: can_connect=false"};
        refusal.failure = classify_connect_failure(denied);
        refusal.text = connect_failure_text(*refusal.failure);
    }
    co_return refusal;
}

/// Returns the refusal for a failed request to the account service.
QFuture<Refusal> Dialer::failed_request(ConnectRequest request, RequestContext request_context,
                                        AccountApiError error) {
    Refusal refusal{.outcome = ConnectOutcome::Failed, .text = service_error_text(error)};
    if (request.tab) refusal.is_offline = !co_await reaches_a_relay(request_context);
    co_return refusal;
}

QFuture<std::expected<bridge::ClientIdentity, Refusal>> Dialer::load_identity(QString target) {
    const std::string file = account_.controller_keys.device_key_file();
    const auto loaded = co_await library_.ask<call::client_identity_load_or_create>(file);
    if (loaded.identity && !loaded.error) co_return *loaded.identity;
    const auto error = loaded.error.value_or(bridge::ConnectErrorInfo());
    log_error("connect", fmt::format("connect failed before dialing: identity code={} message={} host={}",
                                     error.code, error.message, target.left(kShownOfTarget).toStdString()));
    Refusal refusal;
    refusal.text = LocalizedText(kIdentityLoadFailed,
                                 {QString::fromStdString(file), QString::fromStdString(error.message)});
    co_return fail(refusal);
}

/// Repeats an attempt that has failed quickly, because the cause may be temporary. After a slow failure, such
/// as a computer that is off, the user doesn't have to wait twice.
QFuture<bridge::ConnectResult> Dialer::connect_in_two_attempts(bridge::ConnectParams params,
                                                               RequestContext request_context) {
    for (int attempt = 1;; ++attempt) {
        const std::uint64_t started_at = base::unix_time_us();
        QElapsedTimer time;
        time.start();
        const std::int64_t keys = controller_key_session(request_context);
        const auto result = co_await library_.ask<call::connect_v2>(params, keys);
        if (result.session && !result.error) {
            log_info("connect", fmt::format("connected host={} session={} after {} ms",
                                            params.host_id.substr(0, kShownOfTarget), result.session->id,
                                            time.elapsed()));
            co_return result;
        }
        // The app may move the controller key to another storage once, when it starts. That cancels a
        // signature in progress, although the user hasn't cancelled anything.
        const std::int64_t keys_now = controller_key_session(request_context);
        const bool key_has_moved = keys_now >= 0 && keys_now != keys;
        const bool may_pass = key_has_moved || !is_final(classify_connect_failure(result.error).kind);
        const bool again =
            attempt == 1 && time.elapsed() < quick_failure.count() && is_current(request_context) && may_pass;
        log_connect_attempt_failure(result, params.host_id, started_at,
                                    fmt::format("attempt={}{}", attempt, again ? " retrying" : ""));
        if (!again) co_return result;
    }
}

/// Returns the key session for signing. Returns -1, with which nothing is signed, if the keys have been wiped
/// since the user's request.
std::int64_t Dialer::controller_key_session(const RequestContext& request_context) const {
    const ControllerKeys& keys = account_.controller_keys;
    return keys.wipe_count() == request_context.key_wipes ? keys.signing_session() : -1;
}

QFuture<void> Dialer::log_connect_attempt_failure(bridge::ConnectResult result, std::string target,
                                                  std::uint64_t started_at, std::string attempt) {
    const auto snapshot = co_await library_.ask<call::connection_diagnostics_snapshot_json>();
    const ConnectFailure failure = classify_connect_failure(result.error);
    log_warn("connect", fmt::format("connect failed kind={} code={} class={} host={} message={} trace={} {}",
                                    result.error ? logged_name(result.error->kind) : "none", failure.code,
                                    logged_name(failure.kind), target.substr(0, kShownOfTarget),
                                    result.error ? result.error->message : "",
                                    connect_trace(snapshot.value_or(""), started_at), attempt));
}

/// Finds out what the user must know about a failure, and whether another attempt may help.
QFuture<Refusal> Dialer::refusal_of(ConnectRequest request, RequestContext request_context,
                                    ConnectFailure failure, std::uint64_t started_at) {
    Refusal refusal;
    // Without a network, every computer seems to be unreachable, and the relays' names can't be resolved.
    const bool may_be_offline = failure.kind == Kind::HostUnreachable || failure.kind == Kind::Network ||
                                failure.kind == Kind::PopUnavailable || failure.kind == Kind::Other;
    if (may_be_offline && request.direct_address.isEmpty()) {
        refusal.is_offline = !co_await reaches_a_relay(request_context);
        if (refusal.is_offline && lacks_ipv4()) {
            failure.kind = Kind::NoIpv4;
        } else if (refusal.is_offline && failure.kind != Kind::Network) {
            failure.kind = Kind::PopUnavailable;
        }
    }
    refusal.text = connect_failure_text(failure);
    refusal.failure = failure;
    switch (failure.kind) {
        case Kind::HostAuthorizationDenied:
            refusal.rejected_by_host = true;
            refusal.text = LocalizedText(kNotAuthorized, {request.label});
            break;
        case Kind::HostUpgradeRequired: refusal.failure.reset(); break;
        case Kind::HostBelowVersionFloor: {
            const auto snapshot = co_await library_.ask<call::connection_diagnostics_snapshot_json>();
            refusal.text = host_version_too_old_text(
                parse_host_version_verdict(snapshot.value_or(""), request.target, started_at));
            refusal.failure.reset();
            break;
        }
        case Kind::ControllerKeyUnusable:
        case Kind::ControllerKeyAuthCanceled:
        case Kind::HostDismissed: break;
        default: refusal.outcome = ConnectOutcome::Failed;
    }
    co_return refusal;
}

/// Measures the relays again, which also updates the status bar.
QFuture<bool> Dialer::reaches_a_relay(RequestContext request_context) {
    const auto measured = co_await library_.ask<call::quillomar_probe_active_pop>(request_context.account);
    co_return !measured.error;
}

}  // namespace quillomar::app
