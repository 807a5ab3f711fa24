#pragma once

#include <cstdint>
#include <string>

#include "base/debug_form.h"
#include "base/http.h"
#include "base/result.h"

namespace quillomar::client {

/// The reason why a call to the account service failed, or an error of the saved login.
struct AccountError {
    enum class Kind {
        InvalidCredentials,
        InvalidMfa,
        AccountLockedOrDisabled,
        SessionInvalidated,
        TotpNeedsRebind,
        TotpInvalid,
        TotpLocked,
        EnrollmentExpired,
        NetworkError,  ///< includes files that can't be written
        TokenExpired,  ///< also used if no user is signed in
        Forbidden,
        OwnershipConflict,
        QuotaExceeded,
        NotFound,
        ServerError,  ///< any other error reply of the service, with its HTTP status
        AncestorScopeViolation,
        RoleCeilingExceeded,
        QuotaCeilingExceeded,
        AccountTreeCycle,
        JsonError,
        ControllerCustody,
        LegacySessionRemoved,
        LegacySeedNotRemoved,
        NoSessionFile,
        LocalLogoutIncomplete,
        LocalLogoutResidual,
        SessionLockUnavailable,
        AnotherInstanceRunning,
        SessionStoreInaccessible,
        SessionFileRemoved,     ///< it was damaged or outdated, and contained no TOTP seed
        SessionFileNotRemoved,  ///< like SessionFileRemoved, but it couldn't be removed
    };
    Kind kind;
    std::string detail = {};
    std::uint16_t status = 0;

    /// Returns a code for programs, such as "invalid_credentials". Some codes of the service are returned
    /// unchanged.
    std::string code() const;
    /// Returns a message for users.
    std::string message() const;
    std::string debug_form() const;
    bool operator==(const AccountError&) const = default;

    /// Converts an error reply of the service, by its error code if that is known, and otherwise by its HTTP
    /// status.
    static AccountError from_reply(const base::HttpReply& reply);
};

template <typename T>
using AccountResult = std::expected<T, AccountError>;

inline std::unexpected<AccountError> account_error(AccountError::Kind kind, std::string detail = {}) {
    return fail(AccountError{kind, std::move(detail)});
}

}  // namespace quillomar::client
