#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"

/// What the UI is shown of this computer's trust state. Binary values are texts in hexadecimal.
namespace quillomar::client {

/// Why a trust call failed. The UI goes by the code.
struct TrustBridgeErrorInfo {
    std::string code;
    std::string message;
    std::optional<std::string> field = {};  ///< the reason, or the counter, that it is about

    bool operator==(const TrustBridgeErrorInfo&) const = default;
};

inline std::unexpected<TrustBridgeErrorInfo> trust_error(std::string code, std::string message) {
    return fail(TrustBridgeErrorInfo{std::move(code), std::move(message)});
}

/// The controller key of this computer.
struct ControllerKeySummary {
    std::string account_id;
    std::string controller_key_id;
    std::string canonical_controller_pubkey;
    std::string controller_raw_pubkey_hex;  ///< a part of the canonical one
    std::string controller_pubkey_digest;
    std::string key_storage_backend;
    std::int64_t created_at_ms = 0;
    std::string non_exportable_private_key_ref;

    bool operator==(const ControllerKeySummary&) const = default;
};

/// A request to the account to accept the controller key, and how far it has come.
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

    bool operator==(const ControllerEnrollmentSummary&) const = default;
};

/// The highest trust state that was accepted for an account.
struct TrustLatchBundle {
    std::string account_id;
    std::uint64_t owner_generation = 0;
    std::uint64_t account_key_generation = 0;
    std::uint64_t controller_state_epoch = 0;
    std::uint64_t snapshot_epoch = 0;
    std::uint64_t acl_version = 0;
    std::uint64_t freshness_crl_seq = 0;
    std::uint64_t decision_highwater_seq = 0;
    std::uint64_t revoke_list_generation = 0;
    std::string last_trust_snapshot_sha256;
    std::uint64_t updated_at_ms = 0;

    bool operator==(const TrustLatchBundle&) const = default;
};

}  // namespace quillomar::client
