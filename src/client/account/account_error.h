#pragma once

#include <cstdint>
#include <string>

#include "base/debug_form.h"
#include "base/http.h"
#include "base/result.h"

namespace quillomar::client {

/// Why an account call failed.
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
        NetworkError,  ///< also files that can't be written
        TokenExpired,  ///< also when nobody is signed in
        Forbidden,
        OwnershipConflict,
        QuotaExceeded,
        NotFound,
        ServerError,  ///< whatever else the service refuses, with its status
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
        SessionFileRemoved,     ///< one that was damaged or stale, without a seed
        SessionFileNotRemoved,  ///< the same
    };
    Kind kind;
    std::string detail = {};
    std::uint16_t status = 0;

    /// For programs: "invalid_credentials". What the service refuses with a code they know keeps that.
    std::string code() const;
    /// For a reader.
    std::string message() const;
    std::string debug_form() const;
    bool operator==(const AccountError&) const = default;

    /// What an error reply of the service means: its own code if it is a known one, else its status.
    static AccountError from_reply(const base::HttpReply& reply);
};
DEBUG_ENUM(AccountError::Kind, InvalidCredentials, InvalidMfa, AccountLockedOrDisabled, SessionInvalidated,
           TotpNeedsRebind, TotpInvalid, TotpLocked, EnrollmentExpired, NetworkError, TokenExpired, Forbidden,
           OwnershipConflict, QuotaExceeded, NotFound, ServerError, AncestorScopeViolation,
           RoleCeilingExceeded, QuotaCeilingExceeded, AccountTreeCycle, JsonError, ControllerCustody,
           LegacySessionRemoved, LegacySeedNotRemoved, NoSessionFile, LocalLogoutIncomplete,
           LocalLogoutResidual, SessionLockUnavailable, AnotherInstanceRunning, SessionStoreInaccessible,
           SessionFileRemoved, SessionFileNotRemoved)

template <typename T>
using AccountResult = std::expected<T, AccountError>;

inline std::unexpected<AccountError> account_error(AccountError::Kind kind, std::string detail = {}) {
    return fail(AccountError{kind, std::move(detail)});
}

}  // namespace quillomar::client
