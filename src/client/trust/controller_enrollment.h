#pragma once

#include "client/account/sign_in_records.h"
#include "client/trust/trust_records.h"

/// Enrols this computer's controller key with the account. The request and its status are stored in the trust
/// state. `key_session` is the number that trust_controller_key_session() has returned.
namespace quillomar::client {

struct EnrollmentRequest {
    ControllerEnrollmentSummary marker;
    bool was_made_before = false;  ///< an earlier request is still valid, so nothing was sent
};
/// Requests that the account accepts the key, unless an earlier request is still valid.
std::expected<EnrollmentRequest, TrustBridgeErrorInfo> enroll_controller_key(
    const AccountSession& session, const std::optional<std::string>& device_label, std::int64_t key_session);

/// Like enroll_controller_key(), but always sends a request, and doesn't store it.
std::expected<ControllerEnrollmentSummary, TrustBridgeErrorInfo> request_host_access(
    const AccountSession& session, const std::optional<std::string>& device_label, std::int64_t key_session);

/// Approves another computer's request, for "ALL_HOSTS" or for the "SELECTED" ones. Returns the status that
/// the service has reported.
std::expected<std::string, TrustBridgeErrorInfo> approve_controller(
    const AccountSession& session, const std::string& request_id, const std::string& acl_scope,
    const std::vector<std::string>& acl_host_ids, const std::string& totp_code);

/// Requests the status of this computer's enrolment from the service.
std::expected<ControllerEnrollmentSummary, TrustBridgeErrorInfo> refresh_enrollment(
    const AccountSession& session);

}  // namespace quillomar::client
