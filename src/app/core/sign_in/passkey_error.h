#pragma once

#include <string>
#include <vector>

#include "app/core/account/account_service.h"
#include "app/core/common/localized_text.h"

namespace quillomar::app {

/// The reason why signing in with a passkey, creating one, or confirming its recovery codes has failed.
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
        // Invalid messages from the platform or the account service
        OriginMismatch,
        RpIdMismatch,
        InvalidOptions,
        InvalidAssertion,
        InvalidAttestation,
        InvalidServerResponse,
    };
    Kind kind{};
    std::string detail = {};
    /// Codes of a passkey that was created in spite of the error.
    std::vector<std::string> recovery_codes = {};
};

/// Returns the text for an error while signing in with a passkey.
LocalizedText passkey_sign_in_error_text(const PasskeyError& error);
/// Returns the text for an error while creating a passkey or confirming its recovery codes.
LocalizedText enrolment_error_text(const PasskeyError& error);

/// Returns the body of a successful reply about passkeys.
std::expected<std::string, PasskeyError> read_passkey_reply(const ApiResult<base::HttpReply>& reply);

namespace sign_in_text {

extern const Text kCodeDoesNotMatch;
extern const Text kWindowExpired;

}  // namespace sign_in_text

}  // namespace quillomar::app
