#pragma once

#include "base/result.h"
#include "client/bridge/account_records.h"
#include "client/bridge/trust_records.h"
#include "client/trust/controller_keys.h"

/// Calls for the controller key of this computer and for the controllers that the account trusts. Most of
/// them only convert the arguments and results of functions in client/trust. Calls that need no conversion
/// are declared there.
namespace quillomar::client::bridge {

std::expected<TrustLocalStatus, TrustBridgeErrorInfo> trust_local_status();
TrustSnapshotVerifyResult trust_verify_snapshot(const TrustSnapshotBundle& bundle);
TrustLatchImportResult trust_import_latch(const TrustLatchBundle& latch);

/// Like use_account_keys(), but returns an empty string if there is no home folder.
std::string trust_use_account(const std::string& account_id);
/// Like leave_shared_device_key(), but returns false if that fails.
bool trust_leave_shared_device_key();

// Key sessions

/// Returns the key session that must be passed to calls that sign. Returns -1 if its number is too large.
std::int64_t trust_controller_key_session();
/// Invalidates all key sessions that were returned before.
void trust_forget_unlocked_controller_keys();
/// Permanently prevents this process from signing.
void trust_refuse_controller_key_signing();
/// Like trust_refuse_controller_key_signing(), but also blocks for up to 2 seconds until running signatures
/// have ended. Returns false if they haven't.
bool trust_shutdown_controller_keys();

// The controller key

std::expected<ControllerKeyRecoveryResult, TrustBridgeErrorInfo> trust_regenerate_unusable_controller_key(
    const std::string& account_id, const std::string& device_label);
/// Proves to the account service that this device has its controller key.
std::expected<DevicePopSignature, TrustBridgeErrorInfo> trust_sign_device_pop(const std::string& account_id,
                                                                              const std::string& challenge,
                                                                              std::int64_t key_session);

/// Signs a change of the controllers that belong to the account.
std::expected<ControllerChangeArtifactExportDto, TrustBridgeErrorInfo>
trust_export_controller_change_artifact(const ControllerChangeArtifactRequestDto& request,
                                        std::int64_t key_session);

// Enrolment of the controller key

std::expected<ControllerEnrollmentResult, TrustBridgeErrorInfo> trust_enroll_controller_key(
    const AccountSession& session, const std::optional<std::string>& device_label, std::int64_t key_session);
std::expected<ControllerEnrollmentSummary, TrustBridgeErrorInfo> trust_request_host_access(
    const AccountSession& session, const std::optional<std::string>& device_label, std::int64_t key_session);
std::expected<std::string, TrustBridgeErrorInfo> trust_approve_controller_request(
    const AccountSession& session, const std::string& request_id, const std::string& acl_scope,
    const std::vector<std::string>& acl_host_ids, const std::string& totp_code);
std::expected<ControllerEnrollmentSummary, TrustBridgeErrorInfo> trust_refresh_controller_enrollment_status(
    const AccountSession& session);

}  // namespace quillomar::client::bridge
