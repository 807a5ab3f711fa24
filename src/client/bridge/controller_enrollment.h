#pragma once

#include "client/account/registration.h"
#include "client/bridge/trust_records.h"

/// How the account comes to accept this computer's controller key. The request and how far it has come are
/// kept in the trust state.
namespace quillomar::client {

struct ControllerEnrollmentAnswer {
    ControllerEnrollmentSummary enrollment;
    bool reused_marker = false;  ///< an earlier request still stands, nothing was sent
};

/// Asks the account to accept the key, unless that was asked already.
std::expected<ControllerEnrollmentAnswer, TrustBridgeErrorInfo> trust_enroll_controller_key(
    Account& account, const std::optional<std::string>& device_label, std::int64_t key_session);

/// The same request without a memory of it.
std::expected<ControllerEnrollmentAnswer, TrustBridgeErrorInfo> trust_request_host_access(
    Account& account, const std::optional<std::string>& device_label, std::int64_t key_session);

/// Accepts another computer's request: for "ALL_HOSTS", or for the "SELECTED" ones. Gives the status that the
/// service answers.
std::expected<std::string, TrustBridgeErrorInfo> trust_approve_controller_request(
    Account& account, const std::string& request_id, const std::string& acl_scope,
    const std::vector<std::string>& acl_host_ids, const std::string& totp_code);

/// Asks the service how this computer's request stands.
std::expected<ControllerEnrollmentAnswer, TrustBridgeErrorInfo> trust_refresh_controller_enrollment_status(
    Account& account);

}  // namespace quillomar::client
