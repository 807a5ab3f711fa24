#pragma once

#include "client/account/sign_in_records.h"
#include "client/trust/kept_records.h"

/// How the account comes to accept this computer's controller key. The request and how far it has come are
/// kept in the trust state. A key session is what the user interface has got as its number.
namespace quillomar::client {

struct EnrollmentRequest {
    ControllerEnrollmentSummary marker;
    bool was_made_before = false;  ///< and still stands, so nothing was sent
};
/// Asks the account to accept the key, unless that was asked already.
std::expected<EnrollmentRequest, TrustBridgeErrorInfo> enroll_controller_key(
    const AccountSession& session, const std::optional<std::string>& device_label, std::int64_t key_session);

/// The same request without a memory of it.
std::expected<ControllerEnrollmentSummary, TrustBridgeErrorInfo> request_host_access(
    const AccountSession& session, const std::optional<std::string>& device_label, std::int64_t key_session);

/// Accepts another computer's request: for "ALL_HOSTS", or for the "SELECTED" ones. Gives the status that the
/// service answers.
std::expected<std::string, TrustBridgeErrorInfo> approve_controller(
    const AccountSession& session, const std::string& request_id, const std::string& acl_scope,
    const std::vector<std::string>& acl_host_ids, const std::string& totp_code);

/// Asks the service how this computer's request stands.
std::expected<ControllerEnrollmentSummary, TrustBridgeErrorInfo> refresh_enrollment(
    const AccountSession& session);

}  // namespace quillomar::client
