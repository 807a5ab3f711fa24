/*
 * Sorts account errors by comparing their kind, code and message with fixed values. Ending a
 * session is the wider class: it also covers locked accounts and a key that must be bound again,
 * which the expiry checks leave out. The four expiry codes stand in both lists, so a change to one
 * list usually concerns the other.
 */
#include "app/core/account/account_errors.h"

#include <algorithm>
#include <array>

#include "client/bridge/account_records.h"

namespace quillomar::app {

using client::bridge::AccountErrorInfo;
using client::bridge::AccountErrorKind;

// Compares whole codes, so a longer text that merely contains one doesn't match.
bool is_session_ending_code(std::string_view code) {
    constexpr std::array<std::string_view, 6> kCodes = {"session_invalidated",        "invalid_refresh_token",
                                                        "refresh_token_required",     "token_expired",
                                                        "account_locked_or_disabled", "totp_needs_rebind"};
    return std::ranges::find(kCodes, code) != kCodes.end();
}

// Either the kind or the code is enough, so an unfamiliar code still counts if its kind says that
// the session is over.
bool is_session_ending_error(const AccountErrorInfo& error) {
    return error.kind == AccountErrorKind::TokenExpired ||
           error.kind == AccountErrorKind::AccountLockedOrDisabled || is_session_ending_code(error.code);
}

// Searches inside the text, so "refresh failed: token_expired" matches as well as the bare code.
bool is_session_expired_message(std::string_view text) {
    constexpr std::array<std::string_view, 4> kCodes = {"session_invalidated", "invalid_refresh_token",
                                                        "refresh_token_required", "token_expired"};
    return std::ranges::any_of(kCodes, [&](auto word) { return text.find(word) != std::string_view::npos; });
}

bool is_session_expired_error(const AccountErrorInfo& error) {
    return error.kind == AccountErrorKind::TokenExpired || is_session_expired_message(error.code);
}

// HTTP status 426 means "Upgrade Required". It is recognized by the message, in case the code
// doesn't name the cause.
bool is_client_version_unsupported(const AccountErrorInfo& error) {
    return error.code.find("client_version_unsupported") != std::string::npos ||
           error.message.find("server error 426:") != std::string::npos;
}

}  // namespace quillomar::app
