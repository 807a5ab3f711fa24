#include "app/core/trust/device_grants.h"

#include <fmt/format.h>

#include <QSysInfo>
#include <map>

#include "app/core/account/account_session_manager.h"
#include "app/core/common/coroutine.h"
#include "app/core/common/localized_text.h"
#include "app/core/common/six_digits.h"
#include "base/http.h"
#include "base/strings.h"
#include "client/bridge/calls.h"
#include "platform/platform_name.h"

namespace quillomar::app {
namespace {

constexpr std::string_view kGrants = "/api/me/device-grants";

constexpr Text kDevice{u"%1 device", u"%1 设备", u"%1 裝置"};

/// The body of a request whose values are all strings.
using Texts = std::map<std::string, std::string>;

struct Challenge {
    std::optional<std::string> challenge_id, challenge, signature_message;
    JSON_RECORD(Challenge, challenge_id, challenge, signature_message)
};
struct DecisionReply {
    std::optional<std::string> status;
    JSON_RECORD(DecisionReply, status)
};

GrantActionResult failed(std::string code, std::string message = {}) {
    return {.error = GrantActionError{.code = std::move(code), .message = std::move(message)}};
}
GrantActionResult failed(const AccountApiError& error) { return {.error = grant_action_error_of(error)}; }
GrantActionResult not_signed_in() { return failed("token_expired"); }

/// Returns true for default host names, which don't identify a computer.
bool is_default_host_name(const QString& host_name) {
    const QString name = host_name.toLower();
    return name.isEmpty() || name == u"localhost" || name == u"localhost.localdomain" || name == u"unknown";
}

}  // namespace

bool GrantActionError::is_signer_unavailable() const {
    return code == "delivery_unavailable" || code == "signer_unavailable" || code == "service_unavailable" ||
           code == "http_503";
}

GrantActionError grant_action_error_of(const AccountApiError& error) {
    if (error.session_ended()) return {.code = "session_expired"};
    if (error.kind != AccountApiError::Kind::Refused) return {.code = "unexpected", .message = error.text()};
    return {.code = error.error, .message = error.message, .reason = error.reason_code, .scope = error.scope};
}

QFuture<ApiResult<DeviceGrantList>> DeviceGrants::fetch_device_grants(std::string device_key) {
    const std::string key = normalize_key(device_key);
    std::string path(kGrants);
    if (is_device_key(key)) path += "?device_pubkey=" + key;
    co_return read_device_grants(co_await account_.authorized_request("GET", path));
}

QFuture<GrantActionResult> DeviceGrants::request_device_grant(std::string device_key,
                                                              std::string device_label) {
    const std::int64_t key_session = account_.controller_keys.signing_session();
    const std::int64_t generation = account_.session_generation();
    const std::string key = normalize_key(device_key);
    const auto profile = co_await account_.require_profile();
    if (!profile) co_return failed(profile.error());
    if (key.empty()) co_return failed("no_controller_key");

    const auto list = co_await fetch_device_grants(key);
    if (generation != account_.session_generation()) co_return not_signed_in();
    if (!list) co_return failed(list.error());
    if (list->publisher_configured == false) co_return failed("missing_configuration");
    if (is_governance_controller_key(*list, key) == true) {
        GrantActionResult governs = failed("device_key_is_governance_controller");
        governs.error->scope = list->scope;
        co_return governs;
    }
    const base::UtcTime now = base::utc_now();
    if (const auto grant = best_device_grant(list->items, key, now)) {
        const DeviceGrantState state = grant_state_of(*grant, now);
        GrantActionResult there{.grant = grant};
        if (is_active_now(*grant, now)) there.error = GrantActionError{.code = "already_active"};
        if (there.error || state == DeviceGrantState::Pending || state == DeviceGrantState::Approved)
            co_return there;
    }

    co_return co_await submit_with_proof(profile->id, key, std::string(base::trim(device_label)),
                                         key_session);
}

QFuture<GrantActionResult> DeviceGrants::submit_with_proof(std::string account_id, std::string key,
                                                           std::string device_label,
                                                           std::int64_t key_session) {
    const std::int64_t generation = account_.session_generation();
    const std::string challenge_request = base::write_json(Texts{{"device_pubkey", key}});
    const auto challenge = read_reply<Challenge>(
        co_await account_.authorized_request("POST", std::string(kGrants) + "/challenge", challenge_request));
    if (!challenge) co_return failed(challenge.error());
    if (challenge->challenge_id.value_or("").empty() || challenge->challenge.value_or("").empty())
        co_return failed("invalid_device_pop", "challenge missing");

    const auto proof =
        co_await library_.ask<call::trust_sign_device_pop>(account_id, *challenge->challenge, key_session);
    if (generation != account_.session_generation()) co_return not_signed_in();
    if (proof.error) co_return failed(proof.error->code, proof.error->message);
    if (!proof.pop) co_return failed("no_controller_key");
    // Don't send a signature of anything that the service hasn't requested.
    const std::string signs = challenge->signature_message.value_or("");
    if (normalize_key(proof.pop->controller_pubkey_digest) != key || signs.empty() ||
        signs != proof.pop->message)
        co_return failed("device_pop_mismatch");

    Texts request{{"device_pubkey", key},
                  {"challenge_id", *challenge->challenge_id},
                  {"signature", proof.pop->signature}};
    if (!device_label.empty()) request["device_label"] = device_label;
    const std::string body = base::write_json(request);
    const auto reply =
        read_grant_request_reply(co_await account_.authorized_request("POST", std::string(kGrants), body));
    if (!reply) co_return failed(reply.error());
    GrantActionResult result{.grant = reply->grant};
    if (reply->already_authorized) {
        result.error = GrantActionError{.code = "already_active"};
    } else if (reply->pending_delivery) {
        result.grant->status = "APPROVED";
    }
    co_return result;
}

QFuture<GrantActionResult> DeviceGrants::approve_device_grant(std::string request_id, GrantDecision decision,
                                                              std::string totp_code) {
    if (!account_.session()) co_return not_signed_in();
    const std::string code(base::trim(totp_code));
    if (!is_six_digits(QString::fromStdString(code))) co_return failed("totp_invalid");
    const std::string path = fmt::format("{}/{}/{}", kGrants, base::url_escaped(request_id),
                                         decision == GrantDecision::Approve ? "approve" : "reject");
    const std::string body = base::write_json(Texts{{"totp_code", code}});
    const auto reply = read_reply<DecisionReply>(co_await account_.authorized_request("POST", path, body));
    if (!reply) co_return failed(reply.error());
    co_return GrantActionResult{.status = reply->status};
}

std::string grant_device_label(std::string_view device_key, const QString& host_name) {
    constexpr qsizetype kMaxLength = 64;
    constexpr std::size_t kShownOfKey = 8;
    QString name = host_name.simplified();
    if (name.endsWith(u".local", Qt::CaseInsensitive)) name = name.chopped(6).trimmed();
    if (!is_default_host_name(name)) return name.left(kMaxLength).toStdString();
    const std::string key = normalize_key(device_key).substr(0, kShownOfKey);
    const LocalizedText device{kDevice, {QString::fromStdString(std::string(platform::kDeviceOsName))}};
    return fmt::format("{}{}{}", device.to_string().toStdString(), key.empty() ? "" : " · ", key);
}

std::string grant_device_label(std::string_view device_key) {
    return grant_device_label(device_key, QSysInfo::machineHostName());
}

}  // namespace quillomar::app
