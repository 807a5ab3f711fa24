#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/core/account/api_error.h"
#include "base/rfc3339.h"

/// Device grants: the account's permission for a device to control the account's computers. The account
/// service keeps them; here is how to read them.
namespace quillomar::app {

struct DeviceGrant {
    std::string request_id = {};
    std::string device_pubkey = {};  ///< hexadecimal, small letters
    std::string status = {};         ///< in the service's words, see DeviceGrantState
    std::optional<std::string> device_label = {};
    std::optional<std::int64_t> grant_seq = {};
    std::optional<std::string> grant_result_code = {};  ///< why it was rejected
    std::optional<base::UtcTime> approved_at = {};
    std::optional<base::UtcTime> granted_at = {};
    std::optional<base::UtcTime> created_at = {};
    std::optional<base::UtcTime> expires_at = {};  ///< the request, when nobody decides on it
    std::optional<base::UtcTime> not_after = {};   ///< the permission
    bool operator==(const DeviceGrant&) const = default;
};

enum class DeviceGrantState {
    None,
    Pending,   ///< asked for
    Approved,  ///< by the account, but not in force yet
    Active,
    Rejected,
    Expired,
    Revoked,
    Unknown,
    Governance,      ///< the device governs the account by an older kind of permission and has no grant
    AnotherAccount,  ///< the device's key wasn't made for this account, which can give it no grant
};
DeviceGrantState grant_state_of_status(std::string_view status);
/// A grant whose time is over counts as expired.
DeviceGrantState grant_state_of(const DeviceGrant& grant, base::UtcTime now);
/// It can be used now, and until a time that is known.
bool is_active_now(const DeviceGrant& grant, base::UtcTime now);

enum class DeviceGrantRejectReason { Owner, Signer, GovernanceController };
DeviceGrantRejectReason grant_reject_reason(const DeviceGrant& grant);

/// A permission that ends within a week, or has ended.
enum class GrantExpiryKind { None, Expiring, Lapsed };
struct GrantExpiry {
    GrantExpiryKind kind = GrantExpiryKind::None;
    base::UtcTime not_after = {};
    bool operator==(const GrantExpiry&) const = default;
};
GrantExpiry grant_expiry_of(const std::optional<DeviceGrant>& grant, base::UtcTime now);

/// What the account service answers to "which grants are there?".
struct DeviceGrantList {
    std::vector<DeviceGrant> items = {};
    std::optional<HostAccessScope> scope = {};  ///< what a governing device may reach
    std::optional<bool> publisher_configured = {};
    std::optional<std::vector<std::string>> governance_controller_keys = {};
};
/// The one that counts for this key: in force, on its way, or else the newest.
std::optional<DeviceGrant> best_device_grant(const std::vector<DeviceGrant>& grants,
                                             std::string_view device_key, base::UtcTime now);
/// Nothing when the service didn't say.
std::optional<bool> is_governance_controller_key(const DeviceGrantList& list, std::string_view device_key);

// Replies of the account service

/// The answer to a request for a grant.
struct GrantRequestReply {
    DeviceGrant grant;
    bool already_authorized = false;
    bool pending_delivery = false;
};
ApiResult<DeviceGrantList> read_device_grants(const ApiResult<std::string>& body);
ApiResult<GrantRequestReply> read_grant_request_reply(const ApiResult<std::string>& body);

// Keys

/// As they are compared: small letters, no white space around.
std::string normal_key(std::string_view key);
/// Whether it is a raw Ed25519 key in hexadecimal.
bool is_device_key(std::string_view key);

}  // namespace quillomar::app
