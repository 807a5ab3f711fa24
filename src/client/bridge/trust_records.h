#pragma once

#include "base/packed_values.h"
#include "client/trust/trust_records.h"

/// The controller key of this computer and the controllers that the account trusts, as the user interface
/// sees them. Binary values are hexadecimal strings.
namespace quillomar::client::bridge {

using client::ControllerEnrollmentSummary;
using client::ControllerKeySummary;
using client::TrustBridgeErrorInfo;
using client::TrustLatchBundle;

struct ControllerKeySummaryResult {
    std::optional<ControllerKeySummary> summary = {};
    std::optional<TrustBridgeErrorInfo> error = {};
    JSON_RECORD(ControllerKeySummaryResult, summary, error)
};
struct ControllerKeyRecoveryResult {
    std::optional<ControllerKeySummary> summary = {};
    std::optional<std::string> stale_backup_path = {};  ///< copy of the trust state with the old key
    std::optional<TrustBridgeErrorInfo> error = {};
    JSON_RECORD(ControllerKeyRecoveryResult, summary, stale_backup_path, error)
};
struct ControllerHardwareStatus {
    bool available = false;
    std::string reason;
    std::string backend;
    std::string detail;
    JSON_RECORD(ControllerHardwareStatus, available, reason, backend, detail)
};

struct ControllerEnrollmentResult {
    std::optional<ControllerEnrollmentSummary> enrollment = {};
    bool reused_marker = false;  ///< an earlier request is still valid, so no new one was sent
    std::optional<TrustBridgeErrorInfo> error = {};
    JSON_RECORD(ControllerEnrollmentResult, enrollment, reused_marker, error)
};
struct ControllerApprovalResult {
    std::optional<std::string> status = {};
    std::optional<TrustBridgeErrorInfo> error = {};
    JSON_RECORD(ControllerApprovalResult, status, error)
};

struct TrustLatchImportResult {
    bool accepted = false;
    std::optional<TrustLatchBundle> latch = {};
    std::optional<TrustBridgeErrorInfo> error = {};
    JSON_RECORD(TrustLatchImportResult, accepted, latch, error)
};
/// A trust snapshot, as the user interface has received it.
struct TrustSnapshotBundle {
    std::string account_id;
    std::uint64_t epoch = 0;
    std::uint64_t version = 0;
    std::uint64_t acl_version = 0;
    std::optional<std::uint64_t> issued_at_ms;
    std::optional<std::uint64_t> expires_at_ms;
    std::string account_key_id;
    std::vector<std::string> controller_pubkeys;
    std::vector<std::string> controller_pubkey_digests;  ///< only used if controller_pubkeys is empty
    std::string signer_pubkey;
    std::string signature;
    std::uint64_t now_ms = 0;
    bool bootstrap = false;  ///< first snapshot on this computer
    JSON_RECORD(TrustSnapshotBundle, account_id, epoch, version, acl_version, issued_at_ms, expires_at_ms,
                account_key_id, controller_pubkeys, controller_pubkey_digests, signer_pubkey, signature,
                now_ms, bootstrap)
};
/// Result of checking a trust snapshot. `result_b`, `result_c` and `result_d` are always the same as
/// `result`.
struct TrustVerificationSummary {
    std::string result;  ///< "PASS" or "FAIL"
    std::optional<std::string> account_id = {};
    std::optional<std::int64_t> snapshot_epoch = {};
    std::string result_b = result;
    std::string result_c = result;
    std::string result_d = result;
    std::vector<std::string> errors = {};
    JSON_RECORD(TrustVerificationSummary, result, account_id, snapshot_epoch, result_b, result_c, result_d,
                errors)
};
struct TrustSnapshotVerifyResult {
    std::optional<TrustVerificationSummary> summary = {};
    std::optional<TrustBridgeErrorInfo> error = {};
    JSON_RECORD(TrustSnapshotVerifyResult, summary, error)
};
/// The trust state of this computer. `last_verification` and `spare` are always empty.
struct TrustLocalStatus {
    bool has_controller_key = false;
    std::optional<ControllerKeySummary> controller_key = {};
    std::optional<ControllerEnrollmentSummary> enrollment = {};
    std::optional<TrustLatchBundle> latch = {};
    std::optional<TrustVerificationSummary> last_verification = {};
    std::optional<bool> spare = {};
    std::int32_t verified_controller_count = 0;
    JSON_RECORD(TrustLocalStatus, has_controller_key, controller_key, enrollment, latch, last_verification,
                spare, verified_controller_count)
};
struct TrustLocalStatusResult {
    std::optional<TrustLocalStatus> status = {};
    std::optional<TrustBridgeErrorInfo> error = {};
    JSON_RECORD(TrustLocalStatusResult, status, error)
};
/// Proves to the account service that this device has its controller key.
struct DevicePopSignature {
    std::string account_id;
    /// the raw public key, not a digest, because the service expects it
    std::string controller_pubkey_digest;
    std::string message;
    std::string signature;
    JSON_RECORD(DevicePopSignature, account_id, controller_pubkey_digest, message, signature)
};
struct DevicePopSignatureResult {
    std::optional<DevicePopSignature> pop = {};
    std::optional<TrustBridgeErrorInfo> error = {};
    JSON_RECORD(DevicePopSignatureResult, pop, error)
};

/// A change of the account's controllers that must be signed. `extra_fields` must be empty.
struct ControllerChangeArtifactRequestDto {
    std::string account_id;
    std::string authorizing_decision_id;
    std::int64_t from_controller_state_epoch = 0;
    std::int64_t target_controller_state_epoch = 0;
    std::int64_t issued_at_ms = 0;
    std::int64_t not_before_ms = 0;
    std::int64_t not_after_ms = 0;
    std::string client_reference;  ///< returned unchanged, not signed
    std::vector<std::string> proposed_controller_pubkeys;
    std::vector<std::string> extra_fields;
    JSON_RECORD(ControllerChangeArtifactRequestDto, account_id, authorizing_decision_id,
                from_controller_state_epoch, target_controller_state_epoch, issued_at_ms, not_before_ms,
                not_after_ms, client_reference, proposed_controller_pubkeys, extra_fields)
};
struct ControllerChangeArtifactExportDto {
    std::string signature_domain;
    std::string canonical_body_hex;
    std::string canonical_hash_hex;
    std::string signature_set_hex;
    std::vector<std::string> signer_pubkey_digests;
    std::string authorizing_decision_id;
    std::int64_t from_controller_state_epoch = 0;
    std::int64_t target_controller_state_epoch = 0;
    std::string client_reference;
    JSON_RECORD(ControllerChangeArtifactExportDto, signature_domain, canonical_body_hex, canonical_hash_hex,
                signature_set_hex, signer_pubkey_digests, authorizing_decision_id,
                from_controller_state_epoch, target_controller_state_epoch, client_reference)
};
struct ControllerChangeArtifactExportResult {
    std::optional<ControllerChangeArtifactExportDto> artifact = {};
    std::optional<TrustBridgeErrorInfo> error = {};
    JSON_RECORD(ControllerChangeArtifactExportResult, artifact, error)
};

}  // namespace quillomar::client::bridge
