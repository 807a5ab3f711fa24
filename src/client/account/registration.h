#pragma once

#include "client/account/account.h"
#include "client/account/registration_records.h"
#include "client/keys/controller_key_custody.h"
#include "transport/identity.h"

/// Registers this computer's keys with the account service. Each call proves that this computer has the
/// private key.
namespace quillomar::client {

/// Returns the host's key if there is one, so that host and client are registered as the same device.
/// Otherwise returns the device key, which is created if necessary.
std::expected<transport::DeviceIdentity, transport::IdentityError> load_device_registration_identity();

struct DeviceDescription {
    std::string_view hostname;
    std::string_view os;
    std::optional<std::string_view> os_version;
    std::string_view client_version;
};
/// Also succeeds if this device is already registered.
AccountResult<DeviceRecord> register_device(Account& account, const DeviceDescription& description);

/// `totp_code` is only needed if the service requests the second factor.
AccountResult<AccountHost> register_account_host_with_totp(Account& account,
                                                           const transport::DeviceIdentity& host,
                                                           std::optional<std::string_view> device_label,
                                                           bool online,
                                                           const std::optional<std::string>& totp_code);

/// Registers a controller key that is held in memory, without a key store.
AccountResult<AccountController> register_account_controller(Account& account,
                                                             const transport::DeviceIdentity& controller,
                                                             std::optional<std::string_view> device_label);

/// Requests that the account accepts the controller key. Another device must approve the request.
AccountResult<ControllerEnrollment> enroll_account_controller_se(
    Account& account, const ControllerKeyCustody& controller, std::optional<std::string_view> device_label);
AccountResult<ControllerRequestStatusListResponse> list_controller_requests(Account& account);
AccountResult<ControllerApproval> approve_controller_request(Account& account, std::string_view request_id,
                                                             const ApproveControllerRequest& approval);

/// Proves to the service that this device has its controller key.
struct DevicePop {
    std::string controller_pubkey;  ///< raw key, in hexadecimal
    std::string message = {};
    std::string signature = {};  ///< Base64
};
AccountResult<DevicePop> sign_device_pop(const ControllerKeyCustody& controller, std::string_view account_id,
                                         std::string_view challenge);

}  // namespace quillomar::client
