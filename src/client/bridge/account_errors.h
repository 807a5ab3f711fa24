#pragma once

#include "client/account/account_error.h"
#include "client/bridge/trust_records.h"

namespace quillomar::client {

/// What the UI makes of a failed account call. Their numbers cross the bridge.
enum class AccountErrorKind : std::int32_t {
    InvalidCredentials,
    InvalidMfa,
    AccountLockedOrDisabled,
    NetworkError,
    TokenExpired,
    Forbidden,
    OwnershipConflict,
    QuotaExceeded,
    NotFound,
    ServerError,
    DecodeError,
    ControllerCustody,
};

/// Why an account call failed, as the UI is told.
struct AccountErrorInfo {
    AccountErrorKind kind{};
    std::string code;
    std::string message;

    static AccountErrorInfo from_core(const AccountError& error);
};

/// The same where a trust call has asked the account service.
inline std::unexpected<TrustBridgeErrorInfo> account_failure(const AccountError& error) {
    AccountErrorInfo info = AccountErrorInfo::from_core(error);
    return trust_error(std::move(info.code), std::move(info.message));
}

}  // namespace quillomar::client
