#include "client/bridge/call_errors.h"

#include <algorithm>

#include "client/bridge/controller_custody.h"

namespace quillomar::client::bridge {
namespace {

struct Report {
    AccountError::Kind error;
    AccountErrorKind kind;
    std::string_view code;
};

constexpr Report kReports[] = {
    {AccountError::Kind::InvalidCredentials, AccountErrorKind::InvalidCredentials, "invalid_credentials"},
    {AccountError::Kind::InvalidMfa, AccountErrorKind::InvalidMfa, "invalid_mfa"},
    {AccountError::Kind::AccountLockedOrDisabled, AccountErrorKind::AccountLockedOrDisabled,
     "account_locked_or_disabled"},
    {AccountError::Kind::SessionInvalidated, AccountErrorKind::TokenExpired, "session_invalidated"},
    {AccountError::Kind::TotpNeedsRebind, AccountErrorKind::InvalidMfa, "totp_needs_rebind"},
    {AccountError::Kind::TotpInvalid, AccountErrorKind::InvalidMfa, "totp_invalid"},
    {AccountError::Kind::TotpLocked, AccountErrorKind::AccountLockedOrDisabled, "totp_locked"},
    {AccountError::Kind::EnrollmentExpired, AccountErrorKind::ServerError, "enrollment_expired"},
    {AccountError::Kind::NetworkError, AccountErrorKind::NetworkError, "network"},
    {AccountError::Kind::TokenExpired, AccountErrorKind::TokenExpired, "token_expired"},
    {AccountError::Kind::Forbidden, AccountErrorKind::Forbidden, "forbidden"},
    {AccountError::Kind::OwnershipConflict, AccountErrorKind::OwnershipConflict, "ownership_conflict"},
    {AccountError::Kind::QuotaExceeded, AccountErrorKind::QuotaExceeded, "quota_exceeded"},
    {AccountError::Kind::NotFound, AccountErrorKind::NotFound, "not_found"},
    {AccountError::Kind::ServerError, AccountErrorKind::ServerError, "server_error"},
    {AccountError::Kind::AncestorScopeViolation, AccountErrorKind::Forbidden, "ancestor_scope_required"},
    {AccountError::Kind::RoleCeilingExceeded, AccountErrorKind::Forbidden, "role_ceiling_exceeded"},
    {AccountError::Kind::QuotaCeilingExceeded, AccountErrorKind::QuotaExceeded, "quota_ceiling_exceeded"},
    {AccountError::Kind::AccountTreeCycle, AccountErrorKind::ServerError, "account_tree_cycle_forbidden"},
    {AccountError::Kind::JsonError, AccountErrorKind::DecodeError, "decode_error"},
    {AccountError::Kind::ControllerCustody, AccountErrorKind::ControllerCustody, "controller_custody"},
    {AccountError::Kind::LegacySessionRemoved, AccountErrorKind::TokenExpired, "legacy_session_removed"},
    {AccountError::Kind::LegacySeedNotRemoved, AccountErrorKind::DecodeError,
     "legacy_session_seed_not_removed"},
    {AccountError::Kind::NoSessionFile, AccountErrorKind::NotFound, "no_session_file"},
    {AccountError::Kind::LocalLogoutIncomplete, AccountErrorKind::DecodeError, "local_logout_incomplete"},
    {AccountError::Kind::LocalLogoutResidual, AccountErrorKind::DecodeError, "local_logout_residual"},
    {AccountError::Kind::SessionLockUnavailable, AccountErrorKind::DecodeError, "session_lock_unavailable"},
    {AccountError::Kind::AnotherInstanceRunning, AccountErrorKind::DecodeError, "another_instance_running"},
    {AccountError::Kind::SessionStoreInaccessible, AccountErrorKind::DecodeError,
     "session_store_inaccessible"},
    {AccountError::Kind::SessionFileRemoved, AccountErrorKind::TokenExpired, "session_file_removed"},
    {AccountError::Kind::SessionFileNotRemoved, AccountErrorKind::DecodeError, "session_file_not_removed"},
};

/// What the service may refuse with a code that the UI knows too.
constexpr std::string_view kPassedOn[] = {
    "recovery_ended",
    "recovery_expired",
    "invalid_totp_code",
    "too_many_attempts",
    "too_many_requests",
    "totp_code_replayed",
    "signer_unavailable",
    "totp_step_up_locked",
    "totp_step_up_required",
    "recovery_resume_locked",
    "password_login_disabled",
    "recovery_fallback_locked",
    "account_number_unavailable",
    "client_version_unsupported",
    "controller_request_forbidden",
    "controller_request_not_pending",
    "host_registration_totp_required",
    "host_enrollment_delivery_locked",
    "host_enrollment_delivery_rejected",
    "host_enrollment_delivery_unavailable",
};

}  // namespace

AccountErrorInfo from_core(const AccountError& error) {
    const Report& report = *std::ranges::find(kReports, error.kind, &Report::error);
    const bool passed_on = error.kind == AccountError::Kind::ServerError &&
                           std::ranges::find(kPassedOn, error.detail) != std::end(kPassedOn);
    return {report.kind, passed_on ? error.detail : std::string(report.code), error.message()};
}

namespace {

namespace connect_error = transport::connect_error;
using Connect = ConnectErrorInfo;
using enum ConnectErrorKind;

/// Protocol errors that the UI tells from each other; the text is the code.
constexpr std::string_view kProtocolCodes[] = {
    "quota",
    "path_denied",
    "permission_denied",
    "clipboard_too_large",
    "clipboard_peer_unsupported",
    "clipboard_host_caps_unknown",
};

Connect info(const connect_error::Io& e) { return {Io, "io", e.error.message()}; }
Connect info(const connect_error::PopSelector& e) { return {PopSelector, "pop_selector", e.error}; }
Connect info(const connect_error::Rendezvous& e) { return {Rendezvous, "rendezvous", e.text}; }
Connect info(const connect_error::Protocol& e) {
    const bool known = std::ranges::find(kProtocolCodes, e.text) != std::end(kProtocolCodes);
    return {Protocol, std::string(known ? e.text : "protocol"), std::string(e.text)};
}
Connect info(const connect_error::HostKeyExposureUpgradeRequired&) {
    return {Crypto, "host_key_exposure_upgrade_required",
            "host must be upgraded: it would place key material on the wire"};
}
Connect info(const connect_error::Session& e) {
    return {ConnectErrorKind::Session, "session", base::debug(e.error)};
}
Connect info(const connect_error::Crypto& e) { return {Crypto, "crypto", e.text}; }
Connect info(const connect_error::Video& e) { return {Protocol, "video", e.text}; }
Connect info(const connect_error::ProtocolDetail& e) { return {Protocol, "protocol", e.text}; }
Connect info(const connect_error::HostAuthorizationDenied&) {
    return {AuthorizationDenied, "host_authorization_denied", "host authorization denied"};
}
Connect info(const connect_error::CustodySignFailed& e) {
    return {Crypto, std::string(connect_code_of(e.error)), transport::message(e)};
}
Connect info(const connect_error::HostBelowVersionFloor& e) {
    return {Protocol, "host_below_version_floor", transport::message(e)};
}

}  // namespace

ConnectErrorInfo from_connect_error(const transport::ConnectError& error) {
    return std::visit([](const auto& kind) { return info(kind); }, error);
}

}  // namespace quillomar::client::bridge
