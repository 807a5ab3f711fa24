#pragma once

#include "base/result.h"
#include "client/bridge/account_records.h"
#include "client/bridge/trust_records.h"
#include "client/trust/controller_keys.h"

/// The calls about whom this computer trusts, and about its controller key. What they ask for is done in
/// client/trust; two of them do without a translation, and stand there.
namespace quillomar::client::bridge {

std::expected<TrustLocalStatus, TrustBridgeErrorInfo> trust_local_status();
TrustSnapshotVerifyResult trust_verify_snapshot(const TrustSnapshotBundle& bundle);
TrustLatchImportResult trust_import_latch(const TrustLatchBundle& latch);

/// Like use_account_keys(), but returns an empty string if there is no home folder.
std::string trust_use_account(const std::string& account_id);

// Key sessions

/// The key session that signing calls name; -1 when there is no such number any more.
std::int64_t trust_controller_key_session();
/// All numbers given out before are refused from now on.
void trust_forget_unlocked_controller_keys();
/// Nothing signs any more in this process.
void trust_refuse_controller_key_signing();
/// The same, and waits up to 2 seconds for signatures under way; whether they have ended.
bool trust_shutdown_controller_keys();

// The controller key

std::expected<ControllerKeyRecoveryResult, TrustBridgeErrorInfo> trust_regenerate_unusable_controller_key(
    const std::string& account_id, const std::string& device_label);
/// A proof for the account service that this device has its key.
std::expected<DevicePopSignature, TrustBridgeErrorInfo> trust_sign_device_pop(const std::string& account_id,
                                                                              const std::string& challenge,
                                                                              std::int64_t key_session);

/// Signs a change of the account's controllers.
std::expected<ControllerChangeArtifactExportDto, TrustBridgeErrorInfo>
trust_export_controller_change_artifact(const ControllerChangeArtifactRequestDto& request,
                                        std::int64_t key_session);

// Its enrolment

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
