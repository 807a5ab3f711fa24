#pragma once

#include <expected>
#include <string>

#include "app/core/sign_in/passkey_error.h"
#include "base/bytes.h"
#include "client/bridge/account_records.h"

/// Checks the messages between the account service and the platform's passkey manager. The app trusts
/// neither, and forwards only what it has checked.
namespace quillomar::app {

// Signing in

/// Returns the challenge in the options that the service has sent.
std::expected<Bytes, PasskeyError> check_request_options(const std::string& options);
std::expected<void, PasskeyError> check_assertion(const std::string& assertion, const Bytes& challenge);
std::expected<client::bridge::TotpLoginChallenge, PasskeyError> read_verified_sign_in(
    const std::string& reply);

// Creating a passkey

/// Returns the user for whom the service allows a new passkey, according to its token.
std::expected<std::string, PasskeyError> user_of_setup_token(const std::string& token);

struct CreationRequest {
    std::string options;
    Bytes challenge;
};
/// Creates new options that contain only what Quillomar needs.
std::expected<CreationRequest, PasskeyError> rebuild_creation_options(const std::string& options,
                                                                      const std::string& user);
std::expected<void, PasskeyError> check_attestation(const std::string& attestation, const Bytes& challenge);

struct EnrolledPasskey {
    std::string ack_token;  ///< authorizes the confirmation of the recovery codes
    std::vector<std::string> recovery_codes;
};
std::expected<EnrolledPasskey, PasskeyError> read_enrolled_passkey(const std::string& reply);

}  // namespace quillomar::app
