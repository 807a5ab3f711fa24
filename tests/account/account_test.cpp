#include <gmock/gmock.h>

#include <thread>

#include "account_service.h"
#include "base/base64.h"
#include "base/build_info.h"
#include "base/hex.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"
#include "client/account/login_file.h"
#include "client/account/registration.h"
#include "client/account/saved_login.h"
#include "client/account/update_manifest.h"
#include "client/bridge/account_sessions.h"
#include "client/bridge/trust_calls.h"
#include "client/testing/in_memory_controller_key.h"
#include "client/testing/key_store.h"
#include "totp.h"

namespace quillomar::client {
namespace {

using Kind = AccountError::Kind;
using testing::totp_code;

constexpr const char* kEmail = "ada@example.com";
constexpr const char* kPassword = "correct horse";

/// Returns the kind of an error, or std::nullopt for a success.
template <typename T>
std::optional<Kind> kind_of(const AccountResult<T>& result) {
    return result ? std::nullopt : std::optional(result.error().kind);
}

class SignedIn : public ::testing::Test {
 protected:
    SignedIn() { environment.set("HOME", folder.path()); }

    Account sign_in(const char* email, const std::string& totp_secret) {
        return Account::login(service.url(), email, kPassword, totp_code(totp_secret), true).value();
    }

    testing::TemporaryFolder folder;
    testing::ScopedEnvironment environment;
    testing::AccountService service;
    const std::string secret = service.add_user_with_totp(kEmail, kPassword);
    Account account = sign_in(kEmail, secret);
};

TEST(SignIn, SetsUpTheSecondFactorAndThenRequiresIt) {
    testing::AccountService service;
    const std::string id = service.add_user(kEmail, kPassword);
    const std::string url = " " + service.url() + "// ";
    EXPECT_EQ(kind_of(Account::start_totp_login(url, kEmail, "wrong", false)), Kind::InvalidCredentials);
    EXPECT_EQ(kind_of(Account::login(url, kEmail, kPassword, "123456", false)), Kind::InvalidMfa);

    const TotpLoginChallenge first = Account::start_totp_login(url, kEmail, kPassword, false).value();
    EXPECT_EQ(first.state, TotpLoginState::Unbound);
    const MfaSetup setup = Account::enroll_totp(url, first.access_token).value();
    EXPECT_THAT(setup.otpauth_url, ::testing::HasSubstr(setup.secret));
    EXPECT_EQ(kind_of(Account::activate_totp(url, first.access_token, "abc")), Kind::TotpInvalid);
    const Account account = Account::activate_totp(url, first.access_token, totp_code(setup.secret)).value();
    EXPECT_EQ(account.profile()->id, id);
    EXPECT_EQ(account.session().base_url, service.url());

    EXPECT_EQ(kind_of(Account::login(url, kEmail, kPassword, std::nullopt, false)), Kind::InvalidMfa);
    const TotpLoginChallenge next = Account::start_totp_login(url, kEmail, kPassword, false).value();
    EXPECT_EQ(next.state, TotpLoginState::Pending2Fa);
    EXPECT_EQ(kind_of(Account::verify_totp_login(url, next.access_token, "abc")), Kind::TotpInvalid);
    EXPECT_TRUE(Account::verify_totp_login(url, next.access_token, totp_code(setup.secret)));
}

TEST_F(SignedIn, ConcurrentCallsRenewTheTokensOnce) {
    const AccountSession held = account.session();  // the copy that the user interface uses for all its calls
    service.expire_access_tokens();
    std::vector<std::thread> calls(8);
    for (std::thread& call : calls) {
        call = std::thread([&] { EXPECT_TRUE(Account(held).list_devices()); });
    }
    for (std::thread& call : calls) call.join();
    EXPECT_EQ(service.request_count("/api/auth/refresh"), 1u);

    service.expire_access_tokens();  // the new tokens, too, which the user interface doesn't have yet
    Account late(held);
    EXPECT_TRUE(late.refresh());
    EXPECT_EQ(service.request_count("/api/auth/refresh"), 2u);
    EXPECT_TRUE(late.list_devices());
    EXPECT_EQ(service.request_count("/api/auth/refresh"), 2u);
    EXPECT_TRUE(Account(held).change_password(kPassword, "battery staple"));
    EXPECT_EQ(kind_of(Account(held).change_password(kPassword, "x")), Kind::InvalidCredentials);
}

TEST_F(SignedIn, SavedLoginIsUpdatedWithRenewedTokens) {
    const auto path = folder / "account-session.json";
    const AccountSession held = account.session();
    ASSERT_TRUE(save_session(held, path));
    service.expire_access_tokens();
    ASSERT_TRUE(Account(held).list_devices());
    const AccountSession newest = account.session();
    EXPECT_NE(newest, held);
    EXPECT_EQ(read_stored_session_versioned(path)->value().session, newest);
    ASSERT_TRUE(save_session(held, path));  // the user interface still has the old tokens
    EXPECT_EQ(load_session_reporting(path).session, newest);

    ASSERT_TRUE(Account(held).logout());
    EXPECT_EQ(kind_of(Account(newest).list_devices()), Kind::TokenExpired);
    EXPECT_EQ(discard_session_file_reporting(path), std::vector<std::string>());
    EXPECT_EQ(kind_of(load_session_reporting(path).session), Kind::NoSessionFile);
}

TEST_F(SignedIn, DeviceBelongsToTheFirstAccountThatRegistersIt) {
    const DeviceDescription mine{"desk", "macos", std::nullopt, base::kVersion};
    const DeviceRecord device = register_device(account, mine).value();
    EXPECT_EQ(device.palvenor_id, load_device_registration_identity()->device_id);
    service.expire_access_tokens();
    EXPECT_EQ(register_device(account, mine), device);

    const std::string other = service.add_user_with_totp("bob@example.com", kPassword);
    Account bob = sign_in("bob@example.com", other);
    EXPECT_EQ(register_device(bob, mine).error(),
              (AccountError{Kind::OwnershipConflict, "returned_device_mismatch"}));
    EXPECT_TRUE(account.can_connect_details(device.id)->allowed);
    EXPECT_EQ(kind_of(bob.can_connect_details(device.id)), Kind::Forbidden);
    EXPECT_EQ(kind_of(bob.can_connect_details("../a&b=c d")), Kind::NotFound);
}

TEST_F(SignedIn, HostIsRegisteredWithACode) {
    const auto host_path = transport::DeviceIdentity::default_host_path().value();
    const auto host = transport::DeviceIdentity::load_or_generate(host_path).value();
    const auto register_host = [&](const std::optional<std::string>& code) {
        return register_account_host_with_totp(account, host, "Büro", true, code);
    };
    EXPECT_EQ(register_host(std::nullopt).error(),
              (AccountError{Kind::ServerError, "host_registration_totp_required", 401}));
    EXPECT_EQ(register_host("").error(), (AccountError{Kind::ServerError, "invalid_totp_code", 403}));
    EXPECT_EQ(kind_of(register_host("1\r\nX-Admin: 1")), Kind::NetworkError);
    const AccountHost registered = register_host(totp_code(secret)).value();
    EXPECT_EQ(registered.host_id, host.device_id);
    EXPECT_EQ(registered.device_label, "Büro");

    // The device and the host have the same key.
    ASSERT_TRUE(register_device(account, {"desk", "macos", "14.1", base::kVersion}));
    const auto devices = account.list_devices().value().items;
    ASSERT_EQ(devices.size(), 1u);
    EXPECT_EQ(devices[0].connectable_host_id, host.device_id);
    EXPECT_TRUE(devices[0].host_online);
}

TEST_F(SignedIn, ControllerKeyIsVerifiedAndApproved) {
    const testing::InMemoryControllerKey key{crypto::Secret32()};
    const ControllerEnrollment pending_request = enroll_account_controller_se(account, key, "laptop").value();
    EXPECT_EQ(pending_request.controller_pubkey, base::to_hex(key.public_key()));
    EXPECT_EQ(list_controller_requests(account)->items.at(0).status, ControllerAuthorizationStatus::Pending);

    ApproveControllerRequest approval{ControllerAclScope::Selected, {{"host"}}, "000000x"};
    EXPECT_EQ(kind_of(approve_controller_request(account, "../" + pending_request.request_id, approval)),
              Kind::NotFound);
    EXPECT_EQ(approve_controller_request(account, pending_request.request_id, approval).error().detail,
              "invalid_totp_code");
    approval.totp_code = totp_code(secret);
    EXPECT_EQ(approve_controller_request(account, pending_request.request_id, approval)->status,
              "APPROVED_PENDING_APPLY");
    const auto request = list_controller_requests(account)->items.at(0);
    EXPECT_EQ(request.status, ControllerAuthorizationStatus::Approved);
    EXPECT_EQ(request.acl_host_ids, std::vector<std::string>{"host"});

    const auto identity = transport::DeviceIdentity::load_or_generate(folder / "controller.key").value();
    EXPECT_EQ(register_account_controller(account, identity, std::nullopt)->controller_pubkey,
              base::to_hex(identity.public_key));
}

TEST_F(SignedIn, ThisComputersKeyIsEnrolledOnceAndTracked) {
    using namespace bridge;
    const testing::HomeWithKeyStore home;
    const bridge::AccountSession session = from_core(account.session());
    const std::string account_id = account.profile()->id;
    const ControllerKeySummary key = trust_generate_controller_key(account_id, "laptop").value();
    const auto enroll = [&] {
        return trust_enroll_controller_key(session, "laptop", trust_controller_key_session()).value();
    };
    const ControllerEnrollmentSummary pending_request = enroll().enrollment.value();
    EXPECT_EQ(pending_request.controller_pubkey, key.controller_raw_pubkey_hex);
    EXPECT_TRUE(enroll().reused_marker);

    ASSERT_TRUE(trust_approve_controller_request(session, pending_request.request_id, "ALL_HOSTS", {},
                                                 totp_code(secret)));
    EXPECT_EQ(trust_local_status()->enrollment->status, "APPROVED");
    const auto refreshed = trust_refresh_controller_enrollment_status(session);
    ASSERT_TRUE(refreshed) << refreshed.error().message;
    EXPECT_EQ(refreshed->status, "APPROVED");
    EXPECT_EQ(refreshed->expires_at_ms, pending_request.expires_at_ms);
}

TEST_F(SignedIn, DeviceProofContainsTheAccountAndKey) {
    const testing::InMemoryControllerKey key{crypto::Secret32()};
    const DevicePop pop = sign_device_pop(key, "account", "challenge").value();
    EXPECT_EQ(pop.message, "ZQ-device-pop-v1\naccount\n" + pop.controller_pubkey + "\nchallenge");
    const Bytes bytes = base::from_base64(pop.signature).value();
    crypto::Signature signature;
    std::ranges::copy(bytes, signature.begin());
    EXPECT_TRUE(crypto::default_suite().ed25519_verify(key.public_key(), bytes_of(pop.message), signature));

    EXPECT_EQ(kind_of(sign_device_pop(key, "", "challenge")), Kind::TokenExpired);
    EXPECT_EQ(sign_device_pop(key, "a\nb", "c").error().detail, "device PoP account id is malformed");
    EXPECT_EQ(sign_device_pop(key, "a", "").error().detail, "device PoP challenge is empty or malformed");
}

TEST(Updates, ManifestIsAcceptedOnlyForThisDeployment) {
    testing::AccountService service;
    service.release("4.2.0", "4.1.0");
    UpdateInfo info = ask_service<UpdateInfo>(service.url(), {.path = update_manifest_path("macos")}).value();
    EXPECT_EQ(classify_update_on(base::kVersion, info, "macos").kind, UpdateVerdict::Kind::UpdateAvailable);
    info.download_url = "https://elsewhere.example/Quillomar-v4.2.0-macos-arm64.dmg";
    EXPECT_EQ(classify_update_on(base::kVersion, info, "macos").kind, UpdateVerdict::Kind::Rejected);
}

}  // namespace
}  // namespace quillomar::client
