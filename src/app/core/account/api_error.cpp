/*
 * Turns error replies of the account service into AccountApiError values and classifies their
 * codes. parse_api_error() starts from a code made of the HTTP status and replaces it only with
 * what the body validly provides, so it returns a usable error for any body. The two code lists
 * serve different questions: whether a new token could help, and whether the login is over.
 */
#include "app/core/account/api_error.h"

#include <algorithm>
#include <array>

#include "app/core/common/json_members.h"
#include "base/strings.h"

namespace quillomar::app {
namespace {

using base::JsonValue;

// Gives an empty string for a value that isn't a string, so callers treat a wrong type like blank
// text.
std::string trimmed_text(const JsonValue& value) {
    const auto* text = as<std::string>(value);
    return text ? std::string(base::trim(*text)) : std::string();
}
std::optional<std::string> unless_empty(std::string text) {
    if (text.empty()) return std::nullopt;
    return text;
}

}  // namespace

std::optional<HostAccessScope> parse_host_access_scope(const JsonValue& value) {
    const auto* object = as<JsonValue::Object>(value);
    if (!object) return std::nullopt;
    const auto* all = as<bool>(member(*object, "all_hosts"));
    const auto* hosts = as<JsonValue::List>(member(*object, "hosts"));
    // The flag and the list must agree: true needs an empty list, and false needs at least one
    // host.
    if (!all || !hosts || *all != hosts->empty()) return std::nullopt;
    HostAccessScope scope{.all_hosts = *all};
    for (const JsonValue& item : *hosts) {
        const auto* host = as<JsonValue::Object>(item);
        if (!host || trimmed_text(member(*host, "host_id")).empty()) return std::nullopt;
        // Trimming only decides whether host_id is blank; the id is kept as sent. The optional
        // texts are stored trimmed, and blank ones are left out.
        scope.hosts.push_back({.host_id = *as<std::string>(member(*host, "host_id")),
                               .display_id = unless_empty(trimmed_text(member(*host, "display_id"))),
                               .label = unless_empty(trimmed_text(member(*host, "label")))});
    }
    return scope;
}

// The kind matters as much as the code: "token_expired" with kind Refused returns false, because a
// renewal may still succeed.
bool AccountApiError::session_ended() const {
    constexpr std::array<std::string_view, 7> kCodes = {
        "token expired",        "token_expired", "invalid_refresh_token", "refresh_token_required",
        "token_refresh_failed", "not_logged_in", "session_superseded"};
    return kind == Kind::NotRenewed && std::ranges::find(kCodes, error) != kCodes.end();
}

std::string AccountApiError::text() const {
    if (kind == Kind::NotSent) return message;
    return message.empty() ? error : error + ": " + message;
}

// "http_401" is the code that parse_api_error() builds for a 401 reply without a code of its own.
bool is_token_expiry_code(std::string_view code) {
    constexpr std::array<std::string_view, 4> kCodes = {"token_expired", "jwt_expired", "unauthorized",
                                                        "http_401"};
    return std::ranges::find(kCodes, code) != kCodes.end();
}

AccountApiError parse_api_error(std::string_view body, int status) {
    AccountApiError unknown{.error = "http_" + std::to_string(status), .status = status};
    const auto json = base::parse_json(body);
    const auto* object = json ? as<JsonValue::Object>(*json) : nullptr;
    if (!object) return unknown;

    const JsonValue& code = member(*object, "error");
    // A code of another type makes the whole body untrustworthy, so its message is dropped too. A
    // missing or null code is accepted and keeps "http_" plus the status.
    if (!is_null(code) && !as<std::string>(code)) return unknown;
    AccountApiError error = unknown;
    if (const auto* text = as<std::string>(code); text && !text->empty()) error.error = *text;
    if (const auto* text = as<std::string>(member(*object, "message"))) error.message = *text;
    const JsonValue& named = member(*object, "reason_code");
    // Only a missing or null reason_code falls back to `code`. An empty one blocks the fallback
    // and leaves no reason.
    const auto* reason = as<std::string>(is_null(named) ? member(*object, "code") : named);
    if (reason) error.reason_code = unless_empty(*reason);
    error.scope = parse_host_access_scope(member(*object, "governance_scope"));
    return error;
}

}  // namespace quillomar::app
