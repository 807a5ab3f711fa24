/*
 * Runs sign-in, device registration and the trust center with the real client library and a test
 * account service, and checks which account each key on the computer belongs to. The library keeps
 * its files under a temporary HOME and outlives the app's parts, so keys carry over between users
 * and simulated restarts. Signing in registers the device and opens the trust center, after which
 * tests compare keys, owners and device ids across accounts.
 */
#include "account_service.h"
#include "app/core/account/account_session_manager.h"
#include "app/core/account/controller_capability_store.h"
#include "app/core/account/registration.h"
#include "app/core/common/client_library.h"
#include "app/core/sign_in/sign_in.h"
#include "app/core/testing/result.h"
#include "app/core/trust/trust_center.h"
#include "app/shell/key_store.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"
#include "client/bridge/calls.h"
#include "service_answers.h"

/// Checks that a computer never keeps a controller key that its user can't use. Uses the real client library.
namespace quillomar::testing {
namespace {

using app::testing::result;
using app::testing::wait_until;
using State = app::DeviceGrantState;
namespace call = app::call;

constexpr const char* kAda = "ada@example.com";
constexpr const char* kBob = "bob@example.com";
constexpr const char* kPassword = "correct horse";

/// The parts of the app that use the key. Destroyed and created again to simulate a restart.
struct AppParts {
    // Owned by the fixture, so it stays loaded when the parts are replaced. The members below
    // refer to earlier ones and depend on this order.
    app::Library& library;
    app::AccountSessionManager account{library};
    app::Registration registration{library, account};
    app::ControllerCapabilityStore hardware{library};
    app::Navigator navigator;
    app::SignIn sign_in{library, account, navigator};
    app::TrustCenter trust{library, account, hardware, navigator};
};

class UnusableKeyTest : public ::testing::Test {
 protected:
    UnusableKeyTest() {
        // Must come before the first call to the library, which would otherwise use the real home
        // folder.
        environment_.set("HOME", home_.path());
        shell::log_key_protection();  // as in the app; also makes the linker include its key store
        EXPECT_TRUE(library.ask<call::trust_use_account>("")) << "other tests have chosen an account";
        for (const char* const email : {kAda, kBob}) service.add_user_with_totp(email, kPassword);
        parts.emplace(library);
    }
    void sign_in(const std::string& email) {
        // Needed for each new set of parts, because a new session manager doesn't know the test
        // service's address.
        parts->account.service.origin = service.url();
        result(parts->sign_in.sign_in_with_totp(QString::fromStdString(email), kPassword));
        // The password alone doesn't sign in: the second step needs the current code of this user.
        result(parts->sign_in.finish_totp_sign_in(QString::fromStdString(service.code(email))));
        ASSERT_TRUE(parts->account.session()) << parts->sign_in.message().to_string().toStdString();
        // The registration may protect the controller key in another way, which ends requests that use it.
        result(parts->registration.register_device_once());
        result(parts->registration.run_trust_startup_once());
        result(parts->trust.open());
    }
    void start_again() {
        // Destroys the old parts before it creates the new ones. What the app still knows
        // afterwards comes from the library and its files.
        parts.emplace(library);
        parts->account.service.origin = service.url();
        // Restores the saved session, so no password or code is needed.
        ASSERT_TRUE(result(parts->account.restore_account_session_once()));
        result(parts->trust.open());
    }
    void replace_key() {
        const auto recovered = parts->trust.recover_revoked_key();
        // The first question confirms the replacement and the second shows its outcome. The
        // recovery ends only when both are answered.
        for (int question = 0; question < 2; ++question) {
            ASSERT_TRUE(wait_until([&] { return parts->navigator.question() != nullptr; }));
            parts->navigator.answer(true);
        }
        result(recovered);
    }
    // Needs a key: without one, value() fails the test instead of returning an empty text.
    std::string key() const { return parts->trust.state().controller_key.value().controller_raw_pubkey_hex; }
    std::string owner_of_key() const { return parts->trust.state().controller_key.value().account_id; }
    std::string user_id() const { return parts->account.profile()->id; }

    AccountService service;
    app::ClientLibrary library{CLIENT_LIBRARY};
    std::optional<AppParts> parts;
    // Declared before `environment_`, so the folder still exists when that is destroyed.
    const TemporaryFolder home_;

 private:
    ScopedEnvironment environment_;
};

TEST_F(UnusableKeyTest, IsntCreatedWhileTheAccountIsUnknown) {
    // The sign-in itself succeeds, but the app gets no profile and so can't tell whom a key would
    // belong to. It must then create none, which the library's own status confirms.
    service.override_answer("GET /api/me", account::refusal(503, "busy"));
    sign_in(kAda);
    app::TrustCenter& trust = parts->trust;
    result(trust.generate_from_page());
    EXPECT_EQ(trust.state().generate_error.value().code, app::kNoProfile);
    EXPECT_FALSE(result(library.ask<call::trust_local_status>()).status->has_controller_key);

    service.override_answer("GET /api/me", std::nullopt);
    // Works without a new sign-in, so the app must ask for the profile again when it creates a
    // key.
    result(trust.generate_from_page());
    ASSERT_TRUE(trust.state().controller_key);
    EXPECT_EQ(owner_of_key(), user_id());
    result(trust.request_grant_from_page());
    EXPECT_EQ(trust.panel_grant_state(), State::Pending);
}

TEST_F(UnusableKeyTest, IsntSharedWithTheNextUser) {
    sign_in(kAda);
    result(parts->trust.generate_from_page());
    result(parts->trust.request_grant_from_page());
    // Copied now, because after the sign-out these functions describe the next user.
    const std::string key_of_ada = key(), device_of_ada = parts->account.controller_keys.device_key_file();
    result(parts->account.local_sign_out());

    sign_in(kBob);
    EXPECT_FALSE(parts->trust.state().controller_key);
    EXPECT_NE(parts->account.controller_keys.device_key_file(), device_of_ada);
    // Bob's session is restored, and Ada's key must stay hidden after a restart as well.
    start_again();
    EXPECT_FALSE(parts->trust.state().controller_key);
    result(parts->trust.generate_from_page());
    EXPECT_EQ(owner_of_key(), user_id());
    const std::string key_of_bob = key();
    result(parts->account.local_sign_out());

    // Ada gets back the same key and device key file, and the request she made before is still
    // pending for that key.
    sign_in(kAda);
    EXPECT_EQ(key(), key_of_ada);
    EXPECT_EQ(parts->trust.panel_grant_state(), State::Pending);
    EXPECT_EQ(parts->account.controller_keys.device_key_file(), device_of_ada);
    result(parts->account.local_sign_out());
    sign_in(kBob);
    EXPECT_EQ(key(), key_of_bob);
}

TEST_F(UnusableKeyTest, DeviceKeyOfAnotherAccountIsLeftToIt) {
    using Registered = app::DeviceRegistrationResult::State;
    const auto register_device = [&](const char* email) {
        sign_in(email);
        const auto device = result(parts->registration.register_device_once()).value();
        EXPECT_EQ(device.state, Registered::Registered) << device.message;
        // Signs out so that the next account can sign in. The device was read before this.
        result(parts->account.local_sign_out());
        return device.device_id;
    };
    const std::string device_of_bob = register_device(kBob);
    // Versions that kept one key for all accounts didn't record the account.
    std::filesystem::remove(home_ / "Library/Application Support/Quillomar/trust-state-v1.txt");
    // Ada comes first after the record is gone, so she could be given Bob's device key. The
    // different id shows that she isn't.
    const std::string device_of_ada = register_device(kAda);
    EXPECT_NE(device_of_ada, device_of_bob);
    // Bob still finds his own device, although another account registered in between.
    EXPECT_EQ(register_device(kBob), device_of_bob);
    EXPECT_EQ(register_device(kAda), device_of_ada);
}

TEST_F(UnusableKeyTest, IsReplacedIfItBelongsToNoAccount) {
    // The empty account id creates a key without an owner, before anyone has signed in.
    result(library.ask<call::trust_generate_controller_key>("", "as older versions did"));
    sign_in(kAda);
    EXPECT_EQ(parts->trust.panel_grant_state(), State::AnotherAccount);
    // The new key belongs to the signed-in user, and its grant is requested as part of the
    // recovery.
    replace_key();
    EXPECT_EQ(parts->trust.panel_grant_state(), State::Pending);
    EXPECT_EQ(owner_of_key(), user_id());
}

}  // namespace
}  // namespace quillomar::testing
