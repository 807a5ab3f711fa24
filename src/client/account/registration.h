#pragma once

#include "client/account/account.h"
#include "client/account/registration_records.h"
#include "client/keys/controller_key_custody.h"
#include "transport/identity.h"

/// Makes this computer's keys known to the account service. Each call proves that we have the key.
namespace quillomar::client {

/// The host's key where there is one, so that a computer is one device; else the device key, made if need be.
std::expected<transport::DeviceIdentity, transport::IdentityError> load_device_registration_identity();

struct DeviceDescription {
    std::string_view hostname;
    std::string_view os;
    std::optional<std::string_view> os_version;
    std::string_view client_version;
};
/// A device that is registered already counts too, if it is this one.
AccountResult<DeviceRecord> register_device(Account& account, const DeviceDescription& description);

/// The service may ask for a code of the second factor.
AccountResult<AccountHost> register_account_host_with_totp(Account& account,
                                                           const transport::DeviceIdentity& host,
                                                           std::optional<std::string_view> device_label,
                                                           bool online,
                                                           const std::optional<std::string>& totp_code);

/// For a controller key in plain memory.
AccountResult<AccountController> register_account_controller(Account& account,
                                                             const transport::DeviceIdentity& controller,
                                                             std::optional<std::string_view> device_label);

/// Asks the account to accept the controller key.
AccountResult<ControllerEnrollment> enroll_account_controller_se(
    Account& account, const ControllerKeyCustody& controller, std::optional<std::string_view> device_label);
AccountResult<ControllerRequestStatusListResponse> list_controller_requests(Account& account);
AccountResult<ControllerApproval> approve_controller_request(Account& account, std::string_view request_id,
                                                             const ApproveControllerRequest& approval);

/// What the UI shows the service as a proof that this device has its controller key.
struct DevicePop {
    std::string controller_pubkey;  ///< raw, in hexadecimal
    std::string message = {};
    std::string signature = {};  ///< in Base64
};
AccountResult<DevicePop> sign_device_pop(const ControllerKeyCustody& controller, std::string_view account_id,
                                         std::string_view challenge);

}  // namespace quillomar::client
