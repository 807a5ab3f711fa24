#pragma once

#include "client/account/sign_in_records.h"

/// The devices of an account, as the account service describes them.
namespace quillomar::client {

enum class DeviceStatus { Pending, Active, Disabled };
constexpr auto json_texts(DeviceStatus) {
    return std::to_array<base::JsonText<DeviceStatus>>({
        {"PENDING", DeviceStatus::Pending},
        {"ACTIVE", DeviceStatus::Active},
        {"APPROVED", DeviceStatus::Active},
        {"DISABLED", DeviceStatus::Disabled},
    });
}

/// The permission of the signed-in user for a device.
enum class DevicePermission { View, Control };
constexpr auto json_texts(DevicePermission) {
    return std::to_array<base::JsonText<DevicePermission>>({
        {"view", DevicePermission::View},
        {"control", DevicePermission::Control},
    });
}

/// The reason why the device is in the user's list.
enum class DeviceVisibilityReason { OwnerSelf, OwnerDescendant, GroupAcl, PlatformAdmin };
constexpr auto json_texts(DeviceVisibilityReason) {
    return std::to_array<base::JsonText<DeviceVisibilityReason>>({
        {"owner_self", DeviceVisibilityReason::OwnerSelf},
        {"owner_descendant", DeviceVisibilityReason::OwnerDescendant},
        {"group_acl", DeviceVisibilityReason::GroupAcl},
        {"platform_admin", DeviceVisibilityReason::PlatformAdmin},
    });
}

struct DeviceOwnerProfile {
    std::string id;
    std::string email;
    std::string display_name;
    Role role{};
    std::optional<TenantRole> tenant_role;
    std::optional<PlatformRole> platform_role;
    std::optional<std::string> parent_user_id;
    std::optional<std::string> tenant_root_id;
    std::optional<std::string> account_path;
    std::optional<std::int32_t> depth;
    std::optional<std::int32_t> max_sub_accounts;
    JSON_RECORD(DeviceOwnerProfile, id, email, camel(display_name), role, camel(tenant_role),
                camel(platform_role), camel(parent_user_id), camel(tenant_root_id), camel(account_path),
                depth, camel(max_sub_accounts))
};

struct DeviceListItem {
    std::string id;
    std::string palvenor_id;  ///< id under which the device was registered
    std::string hostname;
    std::string os;
    DeviceStatus status{};
    std::optional<DeviceOwnerProfile> owner;
    std::optional<std::string> owner_user_id;
    std::optional<std::string> owner_account_name;
    std::optional<DevicePermission> effective_permission;
    std::optional<DeviceVisibilityReason> visibility_reason;
    bool can_connect = false;
    std::optional<std::string> connectable_host_id;  ///< host id to connect to, for this device
    std::optional<std::string> host_id;
    bool host_online = false;
    std::optional<base::UtcTime> host_last_seen_at;
    std::optional<base::UtcTime> last_seen_at;
    JSON_RECORD(DeviceListItem, id, camel(palvenor_id), hostname, os, status, owner, camel(owner_user_id),
                camel(owner_account_name), camel(effective_permission), camel(visibility_reason),
                or_default(camel(can_connect)), camel(connectable_host_id), camel(host_id),
                or_default(camel(host_online)), camel(host_last_seen_at), camel(last_seen_at))
};

struct DeviceListResponse {
    std::vector<DeviceListItem> items;
    JSON_RECORD(DeviceListResponse, items)
};

struct CanConnectResponse {
    bool allowed = false;
    std::optional<DevicePermission> effective_permission;
    std::optional<DeviceVisibilityReason> visibility_reason;
    JSON_RECORD(CanConnectResponse, allowed, camel(effective_permission), camel(visibility_reason))
};

/// A device, as returned by its registration.
struct DeviceRecord {
    std::string id;
    std::string palvenor_id;
    std::string hostname;
    std::string os;
    std::optional<std::string> owner_user_id;
    std::optional<std::string> public_key;
    DeviceStatus status{};
    std::optional<base::UtcTime> last_seen_at;
    JSON_RECORD(DeviceRecord, id, camel(palvenor_id), hostname, os, camel(owner_user_id), camel(public_key),
                status, camel(last_seen_at))
};

}  // namespace quillomar::client
