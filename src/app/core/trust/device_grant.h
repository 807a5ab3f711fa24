#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/core/account/api_error.h"
#include "base/rfc3339.h"

/// Device grants, and functions that read them from replies of the account service. A grant is the account's
/// permission for a device to control the account's computers.
namespace quillomar::app {

struct DeviceGrant {
    std::string request_id = {};
    std::string device_pubkey = {};  ///< hexadecimal, lower case
    std::string status = {};         ///< a status of the account service; see DeviceGrantState
    std::optional<std::string> device_label = {};
    std::optional<std::int64_t> grant_seq = {};
    std::optional<std::string> grant_result_code = {};  ///< why it was rejected
    std::optional<base::UtcTime> approved_at = {};
    std::optional<base::UtcTime> granted_at = {};
    std::optional<base::UtcTime> created_at = {};
    std::optional<base::UtcTime> expires_at = {};  ///< end of the request if it isn't decided
    std::optional<base::UtcTime> not_after = {};   ///< end of the permission
    bool operator==(const DeviceGrant&) const = default;
};

enum class DeviceGrantState {
    None,
    Pending,   ///< requested
    Approved,  ///< approved by the account, but not active yet
    Active,
    Rejected,
    Expired,
    Revoked,
    Unknown,
    Governance,      ///< the device governs the account with an older kind of permission, and has no grant
    AnotherAccount,  ///< the device's key belongs to another account, so this one can't grant it anything
};
DeviceGrantState grant_state_of_status(std::string_view status);
/// Returns the grant's state. It is Expired if the permission has ended, regardless of the grant's status.
DeviceGrantState grant_state_of(const DeviceGrant& grant, base::UtcTime now);
/// Returns true if the grant is active and has a known end.
bool is_active_now(const DeviceGrant& grant, base::UtcTime now);

enum class DeviceGrantRejectReason { Owner, Signer, GovernanceController };
DeviceGrantRejectReason grant_reject_reason(const DeviceGrant& grant);

/// A permission that ends within a week, or has already ended.
enum class GrantExpiryKind { None, Expiring, Lapsed };
struct GrantExpiry {
    GrantExpiryKind kind = GrantExpiryKind::None;
    base::UtcTime not_after = {};
    bool operator==(const GrantExpiry&) const = default;
};
GrantExpiry grant_expiry_of(const std::optional<DeviceGrant>& grant, base::UtcTime now);

/// The account service's list of grants.
struct DeviceGrantList {
    std::vector<DeviceGrant> items = {};
    std::optional<HostAccessScope> scope = {};  ///< hosts that a governing device may access
    std::optional<bool> publisher_configured = {};
    std::optional<std::vector<std::string>> governance_controller_keys = {};
};
/// Returns the most relevant grant of this key: an active one, or else an approved, a pending or the latest
/// one.
std::optional<DeviceGrant> best_device_grant(const std::vector<DeviceGrant>& grants,
                                             std::string_view device_key, base::UtcTime now);
/// Returns std::nullopt if the service hasn't reported it.
std::optional<bool> is_governance_controller_key(const DeviceGrantList& list, std::string_view device_key);

// Replies of the account service

/// The reply to a request for a grant.
struct GrantRequestReply {
    DeviceGrant grant;
    bool already_authorized = false;
    bool pending_delivery = false;
};
ApiResult<DeviceGrantList> read_device_grants(const ApiResult<std::string>& body);
ApiResult<GrantRequestReply> read_grant_request_reply(const ApiResult<std::string>& body);

// Keys

/// Converts a key to the form in which keys are compared: lower case, without surrounding whitespace.
std::string normalize_key(std::string_view key);
/// Returns true if the text is a raw Ed25519 key in hexadecimal.
bool is_device_key(std::string_view key);

}  // namespace quillomar::app
