#include "client/account/registration.h"

#include <fmt/format.h>

#include "base/base64.h"
#include "base/hex.h"
#include "base/strings.h"
#include "client/keys/account_key_files.h"

namespace quillomar::client {
namespace {

using Kind = AccountError::Kind;
using transport::DeviceIdentity;

constexpr std::uint32_t kProtocolVersion = 1;

std::string signed_by(const DeviceIdentity& identity, const std::string& message) {
    return base::to_base64(crypto::default_suite().ed25519_sign(identity.secret_key, bytes_of(message)));
}

AccountResult<std::string> user_id_of(const Account& account) {
    if (!account.profile()) return account_error(Kind::TokenExpired);
    return account.profile()->id;
}

std::string controller_pop_message(std::string_view user_id, std::string_view controller_pubkey,
                                   std::string_view challenge) {
    return fmt::format("ZQ-controller-pop-v1\n{}\n{}\n{}", user_id, controller_pubkey, challenge);
}

std::unexpected<AccountError> custody_failure(transport::ControllerKeyCustodyError error) {
    return account_error(Kind::ControllerCustody, base::debug(error));
}

AccountResult<DeviceRecord> parse_register_device(const base::HttpReply& reply, std::string_view device_id,
                                                  std::string_view public_key,
                                                  const std::optional<UserProfile>& user) {
    const bool exists_already = reply.status == 409;
    if (!reply.ok() && !exists_already) return fail(AccountError::from_reply(reply));
    auto response = base::read_json<RegisterDeviceResponse>(reply.body);
    if (!response && exists_already) return fail(AccountError::from_reply(reply));
    if (!response) return account_error(Kind::JsonError, response.error());
    auto* wrapped = std::get_if<WrappedDeviceRecord>(&response->form);
    DeviceRecord& device = wrapped ? wrapped->device : std::get<DeviceRecord>(response->form);
    const bool is_ours = device.palvenor_id == device_id && device.public_key == public_key &&
                         (!user || device.owner_user_id == user->id);
    if (exists_already && !is_ours) return account_error(Kind::OwnershipConflict, "returned_device_mismatch");
    return std::move(device);
}

}  // namespace

std::expected<DeviceIdentity, transport::IdentityError> load_device_registration_identity() {
    TRY(const auto host_path, DeviceIdentity::default_host_path());
    std::error_code unknown;
    if (std::filesystem::exists(host_path, unknown)) return DeviceIdentity::load(host_path);
    TRY(const auto device_path, AccountKeyFiles::current().device_key());
    return DeviceIdentity::load_or_generate(device_path);
}

AccountResult<DeviceRecord> register_device(Account& account, const DeviceDescription& description) {
    const auto identity = load_device_registration_identity();
    if (!identity) return account_error(Kind::NetworkError, transport::message(identity.error()));
    std::array<std::uint8_t, 24> random;
    crypto::fill_random(random);
    const std::string public_key = base::to_base64(identity->public_key);
    const std::string nonce = base::to_base64(random);
    const std::string signed_at = base::to_rfc3339(base::utc_now());
    const std::string signature =
        signed_by(*identity, fmt::format("quillomar-device-register-v1\n{}\n{}\n{}\n{}", identity->device_id,
                                         public_key, nonce, signed_at));
    const RegisterDeviceRequest request{identity->device_id,
                                        description.hostname,
                                        description.os,
                                        description.os_version,
                                        description.client_version,
                                        kProtocolVersion,
                                        public_key,
                                        nonce,
                                        signed_at,
                                        signature};
    TRY(const base::HttpReply reply,
        account.send_authorized([&] { return post("/api/devices/register", request); }));
    return parse_register_device(reply, identity->device_id, public_key, account.profile());
}

AccountResult<AccountHost> register_account_host_with_totp(Account& account, const DeviceIdentity& host,
                                                           std::optional<std::string_view> device_label,
                                                           bool online,
                                                           const std::optional<std::string>& totp_code) {
    TRY(const std::string user_id, user_id_of(account));
    const std::string host_pubkey = base::to_hex(host.public_key);
    TRY(const auto challenge,
        account.ask<TrustChallengeResponse>(
            post("/api/me/hosts/challenge", HostChallengeRequest{host.device_id, host_pubkey})));
    const std::string signature =
        signed_by(host, fmt::format("ZQ-host-pop-v1\n{}\n{}\n{}\n{}", user_id, host.device_id, host_pubkey,
                                    challenge.challenge));
    ServiceRequest request =
        post("/api/me/hosts", RegisterHostRequest{host.device_id, host_pubkey, device_label, online,
                                                  challenge.challenge_id, signature});
    if (totp_code) request.headers.push_back({"X-TOTP-Code", *totp_code});
    return account.ask<AccountHost>(request);
}

AccountResult<AccountController> register_account_controller(Account& account,
                                                             const DeviceIdentity& controller,
                                                             std::optional<std::string_view> device_label) {
    TRY(const std::string user_id, user_id_of(account));
    const std::string pubkey = base::to_hex(controller.public_key);
    TRY(const auto challenge, account.ask<TrustChallengeResponse>(
                                  post("/api/me/controllers/challenge", ControllerChallengeRequest{pubkey})));
    const std::string signature =
        signed_by(controller, controller_pop_message(user_id, pubkey, challenge.challenge));
    return account.ask<AccountController>(
        post("/api/me/controllers",
             RegisterControllerRequest{pubkey, device_label, challenge.challenge_id, signature}));
}

AccountResult<ControllerEnrollment> enroll_account_controller_se(
    Account& account, const ControllerKeyCustody& controller, std::optional<std::string_view> device_label) {
    TRY(const std::string user_id, user_id_of(account));
    const std::string pubkey = base::to_hex(controller.public_key());
    TRY(const auto challenge,
        account.ask<TrustChallengeResponse>(
            post("/api/me/controller-requests/challenge", ControllerChallengeRequest{pubkey})));
    const std::string proof = controller_pop_message(user_id, pubkey, challenge.challenge);
    const auto signature = controller.sign_r1_pop(bytes_of(proof));
    if (!signature) return custody_failure(signature.error());
    return account.ask<ControllerEnrollment>(post(
        "/api/me/controller-requests", RegisterControllerRequest{pubkey, device_label, challenge.challenge_id,
                                                                 base::to_base64(*signature)}));
}

AccountResult<ControllerRequestStatusListResponse> list_controller_requests(Account& account) {
    return account.ask<ControllerRequestStatusListResponse>({.path = "/api/me/controller-requests"});
}

AccountResult<ControllerApproval> approve_controller_request(Account& account, std::string_view request_id,
                                                             const ApproveControllerRequest& approval) {
    return account.ask<ControllerApproval>(
        post("/api/me/controller-requests/" + base::url_escaped(request_id) + "/approve", approval));
}

AccountResult<DevicePop> sign_device_pop(const ControllerKeyCustody& controller, std::string_view account_id,
                                         std::string_view challenge) {
    if (account_id.empty()) return account_error(Kind::TokenExpired);
    if (base::has_control_characters(account_id))
        return account_error(Kind::ControllerCustody, "device PoP account id is malformed");
    if (challenge.empty() || base::has_control_characters(challenge))
        return account_error(Kind::ControllerCustody, "device PoP challenge is empty or malformed");
    DevicePop pop{base::to_hex(controller.public_key())};
    pop.message = fmt::format("ZQ-device-pop-v1\n{}\n{}\n{}", account_id, pop.controller_pubkey, challenge);
    const auto signature = controller.sign_device_pop(bytes_of(pop.message));
    if (!signature) return custody_failure(signature.error());
    pop.signature = base::to_base64(*signature);
    return pop;
}

}  // namespace quillomar::client
