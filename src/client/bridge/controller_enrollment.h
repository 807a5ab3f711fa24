#pragma once

#include "base/result.h"
#include "client/bridge/account_records.h"
#include "client/bridge/trust_records.h"

/// How the account comes to accept this computer's controller key. The request and how far it has come are
/// kept in the trust state.
namespace quillomar::client::bridge {

/// Asks the account to accept the key, unless that was asked already.
std::expected<ControllerEnrollmentResult, TrustBridgeErrorInfo> trust_enroll_controller_key(
    const AccountSession& session, const std::optional<std::string>& device_label, std::int64_t key_session);

/// The same request without a memory of it.
std::expected<ControllerEnrollmentResult, TrustBridgeErrorInfo> trust_request_host_access(
    const AccountSession& session, const std::optional<std::string>& device_label, std::int64_t key_session);

/// Accepts another computer's request: for "ALL_HOSTS", or for the "SELECTED" ones. Gives the status that the
/// service answers.
std::expected<std::string, TrustBridgeErrorInfo> trust_approve_controller_request(
    const AccountSession& session, const std::string& request_id, const std::string& acl_scope,
    const std::vector<std::string>& acl_host_ids, const std::string& totp_code);

/// Asks the service how this computer's request stands.
std::expected<ControllerEnrollmentResult, TrustBridgeErrorInfo> trust_refresh_controller_enrollment_status(
    const AccountSession& session);

}  // namespace quillomar::client::bridge
