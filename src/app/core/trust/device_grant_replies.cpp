#include <fmt/format.h>

#include "app/core/account/reply_members.h"
#include "app/core/trust/device_grant.h"

namespace quillomar::app {
namespace {

std::unexpected<AccountApiError> invalid(std::string why) {
    return std::unexpected(AccountApiError{.error = "invalid_response", .message = std::move(why)});
}

/// Treats an unreadable time as missing.
ApiResult<std::optional<base::UtcTime>> first_time(const Members& members,
                                                   std::initializer_list<const char*> names) {
    TRY(const auto text, first_of<std::string>(members, names));
    return text ? base::parse_rfc3339(*text) : std::nullopt;
}

ApiResult<std::optional<base::UtcTime>> end_of_permission(const Members& members) {
    constexpr std::int64_t kLastMoment = 8'640'000'000'000'000;  // the limit of JavaScript's dates
    TRY(const auto time, first_time(members, {"not_after", "notAfter"}));
    if (time) return time;
    TRY(const auto milliseconds, first_of<std::int64_t>(members, {"not_after_ms", "notAfterMs"}));
    if (!milliseconds) return std::nullopt;
    if (*milliseconds > kLastMoment || *milliseconds < -kLastMoment)
        return invalid("not_after_ms is out of range");
    return base::UtcTime(std::chrono::milliseconds(*milliseconds));
}

ApiResult<DeviceGrant> read_device_grant(const Members& members) {
    TRY(auto request_id, first_of<std::string>(members, {"request_id", "requestId", "id"}));
    TRY(auto device_pubkey, first_of<std::string>(members, {"device_pubkey", "devicePubkey"}));
    TRY(auto status, first_of<std::string>(members, {"status"}));
    TRY(auto device_label, first_of<std::string>(members, {"device_label", "deviceLabel"}));
    TRY(auto grant_seq, first_of<std::int64_t>(members, {"grant_seq", "grantSeq"}));
    TRY(auto result_code, first_of<std::string>(members, {"grant_result_code", "grantResultCode"}));
    TRY(auto approved_at, first_time(members, {"approved_at", "approvedAt"}));
    TRY(auto granted_at, first_time(members, {"granted_at", "grantedAt"}));
    TRY(auto created_at, first_time(members, {"created_at", "createdAt"}));
    TRY(auto expires_at, first_time(members, {"expires_at", "expiresAt"}));
    TRY(auto not_after, end_of_permission(members));
    return DeviceGrant{.request_id = request_id.value_or(""),
                       .device_pubkey = normalize_key(device_pubkey.value_or("")),
                       .status = status.value_or(""),
                       .device_label = std::move(device_label),
                       .grant_seq = grant_seq,
                       .grant_result_code = std::move(result_code),
                       .approved_at = approved_at,
                       .granted_at = granted_at,
                       .created_at = created_at,
                       .expires_at = expires_at,
                       .not_after = not_after};
}

ApiResult<std::optional<std::vector<std::string>>> parse_governance_keys(const Members& members) {
    constexpr const char* kName = "governance_controller_pubkeys";
    TRY(auto keys, first_of<std::vector<std::string>>(members, {kName}));
    if (!keys) return std::nullopt;
    for (std::string& key : *keys) {
        if (!is_device_key(key)) return invalid(fmt::format("{} entry is not a raw ed25519 hex key", kName));
        key = normalize_key(key);
    }
    return keys;
}

}  // namespace

ApiResult<DeviceGrantList> read_device_grants(const ApiResult<std::string>& body) {
    TRY(const Members members, read_reply<Members>(body));
    DeviceGrantList list{.publisher_configured = boolean(members, "publisher_configured")};
    TRY(const auto items, first_of<std::vector<Members>>(members, {"items"}));
    for (const Members& item : items.value_or(std::vector<Members>())) {
        TRY(list.items.emplace_back(), read_device_grant(item));
    }
    TRY(list.governance_controller_keys, parse_governance_keys(members));
    if (const auto scope = members.find("device_governance_scope"); scope != members.end())
        list.scope = parse_host_access_scope(scope->second);
    return list;
}

ApiResult<GrantRequestReply> read_grant_request_reply(const ApiResult<std::string>& body) {
    TRY(const Members members, read_reply<Members>(body));
    TRY(DeviceGrant grant, read_device_grant(members));
    return GrantRequestReply{.grant = std::move(grant),
                             .already_authorized = boolean(members, "already_authorized").value_or(false),
                             .pending_delivery = boolean(members, "pending_delivery").value_or(false)};
}

}  // namespace quillomar::app
