#pragma once

#include "client/account/device_records.h"

/// Requests and replies of the account service for registering this computer, its host and its controller
/// key.
namespace quillomar::client {

/// The challenge that must be signed to prove possession of a key.
struct TrustChallengeResponse {
    std::string challenge_id;
    std::string challenge;
    JSON_RECORD(TrustChallengeResponse, challenge_id, challenge)
};

struct RegisterDeviceRequest {
    std::string_view palvenor_id;
    std::string_view hostname;
    std::string_view os;
    std::optional<std::string_view> os_version;
    std::string_view client_version;
    std::uint32_t protocol_version;
    std::string_view public_key;
    std::string_view nonce;
    std::string_view signed_at;
    std::string_view signature;
    JSON_RECORD(RegisterDeviceRequest, camel(palvenor_id), hostname, os, camel(os_version),
                camel(client_version), camel(protocol_version), camel(public_key), nonce, camel(signed_at),
                signature)
};

struct WrappedDeviceRecord {
    DeviceRecord device;
    JSON_RECORD(WrappedDeviceRecord, device)
};
struct RegisterDeviceResponse {
    std::variant<DeviceRecord, WrappedDeviceRecord> form;
    JSON_FORMS(RegisterDeviceResponse, form)
};

struct HostChallengeRequest {
    std::string_view host_id;
    std::string_view host_pubkey;
    JSON_RECORD(HostChallengeRequest, host_id, host_pubkey)
};

struct RegisterHostRequest {
    std::string_view host_id;
    std::string_view host_pubkey;
    std::optional<std::string_view> device_label;
    bool online;
    std::string_view challenge_id;
    std::string_view signature;
    JSON_RECORD(RegisterHostRequest, host_id, host_pubkey, device_label, online, challenge_id, signature)
};

struct AccountHost {
    std::string id;
    std::string account_id;
    std::string host_id;
    std::string host_pubkey;
    std::optional<std::string> device_label;
    bool online = false;
    base::UtcTime last_seen_at;
    base::UtcTime created_at;
    base::UtcTime updated_at;
    JSON_RECORD(AccountHost, id, camel(account_id), camel(host_id), camel(host_pubkey), camel(device_label),
                or_default(online), camel(last_seen_at), camel(created_at), camel(updated_at))
};

struct ControllerChallengeRequest {
    std::string_view controller_pubkey;
    JSON_RECORD(ControllerChallengeRequest, controller_pubkey)
};

struct RegisterControllerRequest {
    std::string_view controller_pubkey;
    std::optional<std::string_view> device_label;
    std::string_view challenge_id;
    std::string_view signature;
    JSON_RECORD(RegisterControllerRequest, controller_pubkey, device_label, challenge_id, signature)
};

struct AccountController {
    std::string id;
    std::string account_id;
    std::string controller_pubkey;
    std::optional<std::string> device_label;
    base::UtcTime last_seen_at;
    base::UtcTime created_at;
    base::UtcTime updated_at;
    JSON_RECORD(AccountController, id, camel(account_id), camel(controller_pubkey), camel(device_label),
                camel(last_seen_at), camel(created_at), camel(updated_at))
};

/// A request to accept a controller key, which must be approved on another device.
struct ControllerEnrollment {
    std::string request_id;
    std::string controller_pubkey;
    std::optional<std::string> device_label;
    std::string status;
    base::UtcTime created_at;
    base::UtcTime expires_at;
    JSON_RECORD(ControllerEnrollment, request_id, controller_pubkey, device_label, status, created_at,
                expires_at)
};

enum class ControllerAuthorizationStatus { Pending, Approved, Applied, Rejected, Expired };
constexpr auto json_texts(ControllerAuthorizationStatus) {
    using enum ControllerAuthorizationStatus;
    return std::to_array<base::JsonText<ControllerAuthorizationStatus>>({
        {"PENDING", Pending},
        {"APPROVED", Approved},
        {"APPLIED", Applied},
        {"REJECTED", Rejected},
        {"EXPIRED", Expired},
    });
}

/// The hosts to which a controller may connect.
enum class ControllerAclScope { AllHosts, Selected };
constexpr auto json_texts(ControllerAclScope) {
    return std::to_array<base::JsonText<ControllerAclScope>>({
        {"ALL_HOSTS", ControllerAclScope::AllHosts},
        {"SELECTED", ControllerAclScope::Selected},
    });
}

struct ControllerRequestStatus {
    std::string request_id;
    std::string controller_pubkey;
    std::optional<std::string> device_label;
    ControllerAuthorizationStatus status{};
    std::optional<ControllerAclScope> acl_scope;
    std::vector<std::string> acl_host_ids;
    std::optional<base::UtcTime> approved_at;
    std::optional<std::string> approved_by;
    base::UtcTime created_at;
    base::UtcTime expires_at;
    JSON_RECORD(ControllerRequestStatus, request_id, controller_pubkey, device_label, status, acl_scope,
                or_default(acl_host_ids), approved_at, approved_by, created_at, expires_at)
};

struct ControllerRequestStatusListResponse {
    std::vector<ControllerRequestStatus> items;
    JSON_RECORD(ControllerRequestStatusListResponse, items)
};

struct ApproveControllerRequest {
    ControllerAclScope acl_scope{};
    std::optional<std::vector<std::string>> acl_host_ids;
    std::string totp_code;
    JSON_RECORD(ApproveControllerRequest, acl_scope, acl_host_ids, totp_code)
};

struct ControllerApproval {
    std::string request_id;
    std::string status;
    JSON_RECORD(ControllerApproval, request_id, status)
};

}  // namespace quillomar::client
