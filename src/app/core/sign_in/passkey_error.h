#pragma once

#include <string>
#include <vector>

#include "app/core/account/account_service.h"
#include "app/core/common/words.h"

namespace quillomar::app {

/// Why somebody couldn't sign in with a passkey, make one, or confirm its recovery codes.
struct PasskeyError {
    enum class Kind {
        // The platform
        NoCredential,
        Cancelled,
        Interrupted,
        Timeout,
        Unavailable,
        AlreadyRegistered,
        Platform,
        // The account service
        ServerDisabled,
        ClientVersionUnsupported,
        AccountLocked,
        RateLimited,
        TokenExpired,
        SessionInvalidated,
        SetupNoLongerRequired,
        RecoveryEnded,
        RecoveryCodeInvalid,
        AckTokenExpired,
        Rejected,
        Network,
        // What one of them said isn't as it should be
        OriginMismatch,
        RpIdMismatch,
        InvalidOptions,
        InvalidAssertion,
        InvalidAttestation,
        InvalidServerResponse,
    };
    Kind kind{};
    std::string detail = {};
    /// The passkey was made all the same, and these came with it.
    std::vector<std::string> recovery_codes = {};
};

/// What the person is told who signs in with a passkey.
Words passkey_sign_in_error_text(const PasskeyError& error);
/// The same for one who makes a passkey or confirms its recovery codes.
Words enrolment_error_text(const PasskeyError& error);

/// The body of a good reply about passkeys.
std::expected<std::string, PasskeyError> read_passkey_reply(const ApiResult<base::HttpReply>& reply);

namespace sign_in_text {

extern const Text kCodeDoesNotMatch;
extern const Text kWindowExpired;

}  // namespace sign_in_text

}  // namespace quillomar::app
