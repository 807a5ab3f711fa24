#pragma once

#include "canonical/trust_latch.h"

/// The trust data that this computer stores, and the errors of trust calls. The user interface uses the same
/// records. Binary values are hexadecimal strings.
namespace quillomar::client {

struct TrustBridgeErrorInfo {
    std::string code;
    std::string message;
    std::optional<std::string> field = {};  ///< reason code, or name of the affected counter
    JSON_RECORD(TrustBridgeErrorInfo, code, message, field)
};

/// The controller key of this computer.
struct ControllerKeySummary {
    std::string account_id;
    std::string controller_key_id;
    std::string canonical_controller_pubkey;
    std::string controller_raw_pubkey_hex;  ///< part of canonical_controller_pubkey
    std::string controller_pubkey_digest;
    std::string key_storage_backend;
    std::int64_t created_at_ms = 0;
    std::string non_exportable_private_key_ref;
    JSON_RECORD(ControllerKeySummary, account_id, controller_key_id, canonical_controller_pubkey,
                controller_raw_pubkey_hex, controller_pubkey_digest, key_storage_backend, created_at_ms,
                non_exportable_private_key_ref)
};

/// A request that the account accepts the controller key, and its status.
struct ControllerEnrollmentSummary {
    std::string account_id;
    std::string request_id;
    std::string controller_pubkey;
    std::optional<std::string> device_label;
    std::string status;  ///< "PENDING", "APPROVED", "APPLIED", "REJECTED", "EXPIRED"
    std::optional<std::string> approved_at;
    std::optional<std::string> approved_by;
    std::string created_at;
    std::string expires_at;
    std::int64_t expires_at_ms = 0;
    JSON_RECORD(ControllerEnrollmentSummary, account_id, request_id, controller_pubkey, device_label, status,
                approved_at, approved_by, created_at, expires_at, expires_at_ms)
};

using TrustLatchBundle = canonical::LocalTrustLatch;

}  // namespace quillomar::client
