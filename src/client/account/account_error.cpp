#include "client/account/account_error.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/json_record.h"

namespace quillomar::client {
namespace {

using Kind = AccountError::Kind;

/// By kind. A text that ends with a colon is followed by the detail.
constexpr std::array<std::string_view, 31> kMessages = {
    "invalid credentials",
    "invalid mfa",
    "account locked or disabled",
    "session invalidated",
    "totp needs rebind",
    "totp invalid",
    "totp locked",
    "controller enrollment expired",
    "network error:",
    "token expired",
    "forbidden",
    "ownership conflict:",
    "device quota exceeded",
    "not found",
    "server error",
    "ancestor scope violation",
    "role ceiling exceeded",
    "quota ceiling exceeded",
    "account tree cycle",
    "decode error:",
    "controller custody error:",
    "legacy session file held a TOTP seed and was removed; log in again",
    "legacy session file still holds a TOTP seed and could not be removed:",
    "no session file",
    "logout could not remove the saved login from this device:",
    "logout removed the saved login but left residual files:",
    "session store is busy or cannot be locked:",
    "another Quillomar client is already running for this user",
    "session storage is not accessible:",
    "the saved login could not be used and was removed; log in again",
    "the saved login cannot be used and could not be removed:",
};
static_assert(kMessages.size() == static_cast<std::size_t>(Kind::SessionFileNotRemoved) + 1);

struct ServiceCode {
    std::string_view code;
    Kind kind;
};
constexpr ServiceCode kServiceCodes[] = {
    {"invalid_credentials", Kind::InvalidCredentials},
    {"invalid_current_password", Kind::InvalidCredentials},
    {"invalid_mfa", Kind::InvalidMfa},
    {"invalid_code", Kind::InvalidMfa},
    {"missing_secret_or_code", Kind::InvalidMfa},
    {"account_locked_or_disabled", Kind::AccountLockedOrDisabled},
    {"session_invalidated", Kind::SessionInvalidated},
    {"totp_needs_rebind", Kind::TotpNeedsRebind},
    {"totp_invalid", Kind::TotpInvalid},
    {"totp_required", Kind::TotpInvalid},
    {"totp_locked", Kind::TotpLocked},
    {"enrollment_expired", Kind::EnrollmentExpired},
    {"controller_request_expired", Kind::EnrollmentExpired},
    {"invalid_refresh_token", Kind::TokenExpired},
    {"refresh_token_required", Kind::TokenExpired},
    {"acl_denied", Kind::Forbidden},
    {"ownership_conflict", Kind::OwnershipConflict},
    {"already_registered", Kind::OwnershipConflict},
    {"device_already_owned", Kind::OwnershipConflict},
    {"quota_exceeded", Kind::QuotaExceeded},
    {"device_quota_exceeded", Kind::QuotaExceeded},
    {"not_found", Kind::NotFound},
    {"cross_tenant_forbidden", Kind::AncestorScopeViolation},
    {"ancestor_scope_required", Kind::AncestorScopeViolation},
    {"role_ceiling_exceeded", Kind::RoleCeilingExceeded},
    {"platform_staff_forbidden", Kind::RoleCeilingExceeded},
    {"quota_ceiling_exceeded", Kind::QuotaCeilingExceeded},
    {"account_tree_cycle_forbidden", Kind::AccountTreeCycle},
    // The UI knows these by name, whatever status they come with.
    {"recovery_ended", Kind::ServerError},
    {"recovery_expired", Kind::ServerError},
    {"too_many_attempts", Kind::ServerError},
    {"too_many_requests", Kind::ServerError},
    {"invalid_totp_code", Kind::ServerError},
    {"totp_code_replayed", Kind::ServerError},
    {"totp_step_up_required", Kind::ServerError},
    {"recovery_resume_locked", Kind::ServerError},
    {"recovery_fallback_locked", Kind::ServerError},
    {"account_number_unavailable", Kind::ServerError},
    {"host_registration_totp_required", Kind::ServerError},
    {"host_enrollment_delivery_locked", Kind::ServerError},
    {"host_enrollment_delivery_rejected", Kind::ServerError},
    {"host_enrollment_delivery_unavailable", Kind::ServerError},
};

struct ErrorResponse {
    std::optional<std::string> error;
    std::optional<std::string> message;
    JSON_RECORD(ErrorResponse, error, message)
};

std::string code_of(const base::HttpReply& reply) {
    const auto response = base::read_json<ErrorResponse>(reply.body).value_or(ErrorResponse());
    if (response.error) return *response.error;
    if (response.message) return *response.message;
    const std::string_view phrase = base::http_status_phrase(reply.status);
    return std::string(phrase.empty() ? "server_error" : phrase);
}

Kind kind_of(std::uint16_t status) {
    switch (status) {
        case 401: return Kind::TokenExpired;
        case 403: return Kind::Forbidden;
        case 404: return Kind::NotFound;
        case 423: return Kind::AccountLockedOrDisabled;
        default: return Kind::ServerError;
    }
}

}  // namespace

std::string AccountError::message() const {
    const std::string text(kMessages[static_cast<std::size_t>(kind)]);
    if (kind == Kind::ServerError) return fmt::format("{} {}: {}", text, status, detail);
    return text.ends_with(':') ? text + " " + detail : text;
}

std::string AccountError::debug_form() const {
    const std::string name = base::debug(kind);
    if (kind == Kind::ServerError) return fmt::format("{}({}, {})", name, status, base::debug_text(detail));
    const bool has_detail = kMessages[static_cast<std::size_t>(kind)].ends_with(':');
    return has_detail ? fmt::format("{}({})", name, base::debug_text(detail)) : name;
}

AccountError AccountError::from_reply(const base::HttpReply& reply) {
    std::string code = code_of(reply);
    const auto* known = std::ranges::find(kServiceCodes, code, &ServiceCode::code);
    const Kind kind = known != std::end(kServiceCodes) ? known->kind : kind_of(reply.status);
    if (kind == Kind::ServerError) return {kind, std::move(code), reply.status};
    return {kind, kind == Kind::OwnershipConflict ? std::move(code) : ""};
}

}  // namespace quillomar::client
