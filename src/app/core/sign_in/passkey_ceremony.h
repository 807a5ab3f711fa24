#pragma once

#include <expected>
#include <string>

#include "app/core/sign_in/passkey_error.h"
#include "base/bytes.h"
#include "client/bridge/account_records.h"

/// What passes between the account service and the platform's keeper of passkeys. The app believes neither:
/// it hands nothing on that it hasn't checked.
namespace quillomar::app {

// Signing in

/// Gives the challenge of the options that the service wants to have answered.
std::expected<Bytes, PasskeyError> check_request_options(const std::string& options);
std::expected<void, PasskeyError> check_assertion(const std::string& assertion, const Bytes& challenge);
std::expected<client::bridge::TotpLoginChallenge, PasskeyError> read_verified_sign_in(
    const std::string& reply);

// Making a passkey

/// Whom the service lets make one, as its token says.
std::expected<std::string, PasskeyError> user_of_setup_token(const std::string& token);

struct CreationRequest {
    std::string options;
    Bytes challenge;
};
/// The options made anew, with nothing in them but what Quillomar needs.
std::expected<CreationRequest, PasskeyError> rebuild_creation_options(const std::string& options,
                                                                      const std::string& user);
std::expected<void, PasskeyError> check_attestation(const std::string& attestation, const Bytes& challenge);

struct EnrolledPasskey {
    std::string ack_token;  ///< good for confirming the codes
    std::vector<std::string> recovery_codes;
};
std::expected<EnrolledPasskey, PasskeyError> read_enrolled_passkey(const std::string& reply);

}  // namespace quillomar::app
