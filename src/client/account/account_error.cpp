#include "client/account/account_error.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json_record.h"

namespace quillomar::client {
namespace {

using Kind = AccountError::Kind;

/// If a message ends with a colon, the error's detail is appended.
struct Report {
    Kind kind;
    std::string_view code;
    std::string_view message;
};
constexpr Report kReports[] = {
    {Kind::InvalidCredentials, "invalid_credentials", "invalid credentials"},
    {Kind::InvalidMfa, "invalid_mfa", "invalid mfa"},
    {Kind::AccountLockedOrDisabled, "account_locked_or_disabled", "account locked or disabled"},
    {Kind::SessionInvalidated, "session_invalidated", "session invalidated"},
    {Kind::TotpNeedsRebind, "totp_needs_rebind", "totp needs rebind"},
    {Kind::TotpInvalid, "totp_invalid", "totp invalid"},
    {Kind::TotpLocked, "totp_locked", "totp locked"},
    {Kind::EnrollmentExpired, "enrollment_expired", "controller enrollment expired"},
    {Kind::NetworkError, "network", "network error:"},
    {Kind::TokenExpired, "token_expired", "token expired"},
    {Kind::Forbidden, "forbidden", "forbidden"},
    {Kind::OwnershipConflict, "ownership_conflict", "ownership conflict:"},
    {Kind::QuotaExceeded, "quota_exceeded", "device quota exceeded"},
    {Kind::NotFound, "not_found", "not found"},
    {Kind::ServerError, "server_error", "server error"},
    {Kind::AncestorScopeViolation, "ancestor_scope_required", "ancestor scope violation"},
    {Kind::RoleCeilingExceeded, "role_ceiling_exceeded", "role ceiling exceeded"},
    {Kind::QuotaCeilingExceeded, "quota_ceiling_exceeded", "quota ceiling exceeded"},
    {Kind::AccountTreeCycle, "account_tree_cycle_forbidden", "account tree cycle"},
    {Kind::JsonError, "decode_error", "decode error:"},
    {Kind::ControllerCustody, "controller_custody", "controller custody error:"},
    {Kind::LegacySessionRemoved, "legacy_session_removed",
     "legacy session file held a TOTP seed and was removed; log in again"},
    {Kind::LegacySeedNotRemoved, "legacy_session_seed_not_removed",
     "legacy session file still holds a TOTP seed and could not be removed:"},
    {Kind::NoSessionFile, "no_session_file", "no session file"},
    {Kind::LocalLogoutIncomplete, "local_logout_incomplete",
     "logout could not remove the saved login from this device:"},
    {Kind::LocalLogoutResidual, "local_logout_residual",
     "logout removed the saved login but left residual files:"},
    {Kind::SessionLockUnavailable, "session_lock_unavailable", "session store is busy or cannot be locked:"},
    {Kind::AnotherInstanceRunning, "another_instance_running",
     "another Quillomar client is already running for this user"},
    {Kind::SessionStoreInaccessible, "session_store_inaccessible", "session storage is not accessible:"},
    {Kind::SessionFileRemoved, "session_file_removed",
     "the saved login could not be used and was removed; log in again"},
    {Kind::SessionFileNotRemoved, "session_file_not_removed",
     "the saved login cannot be used and could not be removed:"},
};

const Report& report_of(Kind kind) { return *std::ranges::find(kReports, kind, &Report::kind); }

/// An error code of the service. If its kind is ServerError, code() returns it unchanged, because the user
/// interface handles it.
struct ServiceCode {
    std::string_view code;
    std::optional<Kind> kind;  ///< std::nullopt: depends on the HTTP status, see kind_of()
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
    {"signer_unavailable", std::nullopt},
    {"totp_step_up_locked", std::nullopt},
    {"password_login_disabled", std::nullopt},
    {"client_version_unsupported", std::nullopt},
    {"controller_request_forbidden", std::nullopt},
    {"controller_request_not_pending", std::nullopt},
};

/// Returns nullptr for an unknown code.
const ServiceCode* find_service_code(std::string_view code) {
    const auto* const found = std::ranges::find(kServiceCodes, code, &ServiceCode::code);
    return found != std::end(kServiceCodes) ? found : nullptr;
}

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

std::string AccountError::code() const {
    if (kind == Kind::ServerError && find_service_code(detail)) return detail;
    return std::string(report_of(kind).code);
}

std::string AccountError::message() const {
    const std::string text(report_of(kind).message);
    if (kind == Kind::ServerError) return fmt::format("{} {}: {}", text, status, detail);
    return text.ends_with(':') ? text + " " + detail : text;
}

std::string AccountError::debug_form() const {
    const std::string name = base::debug(kind);
    if (kind == Kind::ServerError) return fmt::format("{}({}, {})", name, status, base::debug_text(detail));
    const bool has_detail = report_of(kind).message.ends_with(':');
    return has_detail ? fmt::format("{}({})", name, base::debug_text(detail)) : name;
}

AccountError AccountError::from_reply(const base::HttpReply& reply) {
    std::string code = code_of(reply);
    const ServiceCode* const known = find_service_code(code);
    const Kind kind = known && known->kind ? *known->kind : kind_of(reply.status);
    if (kind == Kind::ServerError) return {kind, std::move(code), reply.status};
    return {kind, kind == Kind::OwnershipConflict ? std::move(code) : ""};
}

}  // namespace quillomar::client
