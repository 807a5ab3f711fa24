#include "client/bridge/call_errors.h"

#include <algorithm>

#include "client/trust/trust_errors.h"

namespace quillomar::client::bridge {
namespace {

AccountErrorKind from_core(AccountError::Kind kind) {
    using enum AccountError::Kind;
    switch (kind) {
        case InvalidCredentials: return AccountErrorKind::InvalidCredentials;
        case InvalidMfa:
        case TotpNeedsRebind:
        case TotpInvalid: return AccountErrorKind::InvalidMfa;
        case AccountLockedOrDisabled:
        case TotpLocked: return AccountErrorKind::AccountLockedOrDisabled;
        case NetworkError: return AccountErrorKind::NetworkError;
        case TokenExpired:
        case SessionInvalidated:
        case LegacySessionRemoved:
        case SessionFileRemoved: return AccountErrorKind::TokenExpired;
        case Forbidden:
        case AncestorScopeViolation:
        case RoleCeilingExceeded: return AccountErrorKind::Forbidden;
        case OwnershipConflict: return AccountErrorKind::OwnershipConflict;
        case QuotaExceeded:
        case QuotaCeilingExceeded: return AccountErrorKind::QuotaExceeded;
        case NotFound:
        case NoSessionFile: return AccountErrorKind::NotFound;
        case ServerError:
        case EnrollmentExpired:
        case AccountTreeCycle: return AccountErrorKind::ServerError;
        case JsonError:
        case LegacySeedNotRemoved:
        case LocalLogoutIncomplete:
        case LocalLogoutResidual:
        case SessionLockUnavailable:
        case AnotherInstanceRunning:
        case SessionStoreInaccessible:
        case SessionFileNotRemoved: return AccountErrorKind::DecodeError;
        case ControllerCustody: return AccountErrorKind::ControllerCustody;
    }
    std::unreachable();
}

}  // namespace

AccountErrorInfo from_core(const AccountError& error) {
    return {from_core(error.kind), error.code(), error.message()};
}

namespace {

namespace connect_error = transport::connect_error;
using Connect = ConnectErrorInfo;
using enum ConnectErrorKind;

/// Messages of protocol errors that are also used as error codes, because the user interface handles them.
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
