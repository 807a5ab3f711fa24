#include "app/core/account/registration.h"

#include <gtest/gtest.h>

#include <fstream>

#include "app/core/account/account_session_manager.h"
#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"
#include "base/environment.h"
#include "base/files.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::app::testing {
namespace {

using DeviceState = DeviceRegistrationResult::State;
using HostState = HostRegistration::State;

const std::string kHostId(32, 'a');
const std::string kClientId(32, 'c');

bridge::ClientIdentityResult identity(const std::string& id) {
    return {.identity = {{.secret_key = {}, .public_key = {}, .device_id = id, .key_path = {}}}};
}

class RegistrationTest : public ::testing::Test {
 protected:
    RegistrationTest() {
        base::set_data_home(home.path());
        library.answer_always<call::account_save_session>({});
        library.answer_always<call::client_identity_load>(identity(kHostId));
        library.answer_always<call::client_identity_load_or_create>(identity(kClientId));
    }
    ~RegistrationTest() override { base::set_data_home(std::nullopt); }

    void sign_in() {
        const bridge::AccountSession session{.base_url = "http://127.0.0.1:1",
                                             .access_token = "token",
                                             .user = {{.id = "ada", .email = "", .display_name = ""}}};
        result(account.set_account_session(session, result(account.begin_sign_in())));
    }
    void make_host() {
        std::filesystem::create_directories(home / ".quillomar");
        std::ofstream(home / ".quillomar/host.key") << "key";
    }
    void allow_remote_control() {
        std::filesystem::create_directories(home / "Library/LaunchAgents");
        std::ofstream(home / "Library/LaunchAgents/com.quillomar.host.plist") << "settings";
    }
    DeviceRegistrationResult register_device(const bridge::AccountDeviceRegisterResult& answer) {
        library.answer<call::account_register_device>(answer);
        return *result(registration.register_device_once());
    }

    quillomar::testing::TemporaryFolder home;
    FakeLibrary library;
    AccountSessionManager account{library};
    Registration registration{library, account};
};

TEST_F(RegistrationTest, RegistersDeviceAndHostAfterSignIn) {
    make_host();
    allow_remote_control();
    EXPECT_FALSE(result(registration.register_device_once())) << "no user is signed in";
    sign_in();
    library.answer<call::account_register_device>({});
    library.answer<call::trust_local_status>({});
    library.answer<call::account_register_host>({});
    EXPECT_TRUE(wait_until([&] { return registration.host().state == HostState::Registered; }));
    EXPECT_EQ(registration.this_device_id(), kHostId);
    EXPECT_TRUE(std::get<3>(library.calls<call::account_register_host>()[0]));

    const auto file = home / "Library/Application Support/Quillomar/palvenor-id";
    EXPECT_EQ(base::read_text_file(file, 100), kHostId + "\n");
    EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0600));

    account.local_sign_out();
    EXPECT_EQ(registration.host().state, HostState::Idle);
}

TEST_F(RegistrationTest, RegistersTheDeviceAgainWhenItBecomesAHost) {
    sign_in();
    register_device({});
    EXPECT_EQ(registration.this_device_id(), kClientId);
    make_host();
    library.answer_always<call::account_register_device>({});
    library.answer_always<call::trust_local_status>({});
    library.answer_always<call::account_register_host>({});
    for (int i = 0; i < 2; ++i) result(registration.run_trust_startup_once());
    EXPECT_TRUE(wait_until([&] { return registration.this_device_id() == kHostId; }));
    EXPECT_FALSE(std::get<3>(library.calls<call::account_register_host>()[0]))
        << "remote control is turned off, so the host isn't online";
    const auto registered = library.calls<call::account_register_device>();
    EXPECT_EQ(registered.size(), 2) << "once under each id";
    EXPECT_EQ(std::get<3>(registered.back()), "linux");
}

TEST_F(RegistrationTest, ReportsWhyTheDeviceIsntRegistered) {
    using Kind = bridge::AccountErrorKind;
    sign_in();
    register_device({});
    EXPECT_EQ(registration.this_device_id(), kClientId);
    const auto pending = register_device({.device = {{.id = {},
                                                      .palvenor_id = {},
                                                      .hostname = {},
                                                      .os = {},
                                                      .owner_user_id = {},
                                                      .status = bridge::DeviceStatus::Pending,
                                                      .last_seen_at = {}}}});
    EXPECT_EQ(pending.state, DeviceState::PendingApproval);
    const auto taken = register_device({.error = {{Kind::OwnershipConflict, "taken", ""}}});
    EXPECT_EQ(taken.state, DeviceState::OwnershipConflict);
    EXPECT_EQ(taken.message, "taken");
    EXPECT_EQ(register_device({.error = {{Kind::Forbidden, "no", "Not you"}}}).message, "Not you");

    library.answer<call::client_identity_load_or_create>(identity("../../etc"));
    const auto unknown = result(registration.register_device_once());
    EXPECT_EQ(unknown->state, DeviceState::NetworkError);
    EXPECT_EQ(registration.this_device_id(), "");
}

TEST_F(RegistrationTest, UsesANewDeviceKeyIfTheOldOneBelongsToAnotherAccount) {
    sign_in();
    register_device({});
    library.answer<call::trust_leave_shared_device_key>(true);
    library.answer<call::account_register_device>(
        {.error = {{bridge::AccountErrorKind::OwnershipConflict, "returned_device_mismatch", ""}}});
    EXPECT_EQ(register_device({}).state, DeviceState::Registered);
}

TEST_F(RegistrationTest, IgnoresResultsOfThePreviousLogin) {
    sign_in();
    auto old = registration.register_device_once();
    account.local_sign_out();
    sign_in();
    auto current = registration.register_device_once();
    EXPECT_EQ(library.calls<call::account_register_device>().size(), 2);
    library.answer<call::account_register_device>({.error = {{{}, "taken", ""}}});
    EXPECT_FALSE(result(old));
    library.answer<call::account_register_device>({});
    EXPECT_EQ(result(current)->state, DeviceState::Registered);
}

TEST_F(RegistrationTest, ReportsWhyTheHostIsntRegistered) {
    sign_in();
    library.answer_always<call::trust_local_status>({});
    result(registration.run_trust_startup_once());
    EXPECT_EQ(registration.host().state, HostState::Unavailable);

    make_host();
    library.answer<call::account_register_host>({.error = {{{}, "host_registration_totp_required", ""}}});
    result(registration.run_trust_startup_once());
    EXPECT_EQ(registration.host().state, HostState::Failed);
    EXPECT_TRUE(registration.host().needs_totp);

    library.answer<call::client_identity_load>({});
    result(registration.run_trust_startup_once());
    EXPECT_EQ(registration.host().error, "host_key_unreadable");
    EXPECT_FALSE(registration.host().needs_totp);
}

TEST_F(RegistrationTest, RegistersTheHostWithATotpCode) {
    EXPECT_EQ(result(registration.register_host_with_code("123456")).error(), "token_expired");
    sign_in();
    make_host();
    library.answer_always<call::trust_local_status>({});
    auto startup = registration.run_trust_startup_once();
    EXPECT_EQ(result(registration.register_host_with_code("12345a")).error(), "invalid_totp_code");
    auto added = registration.register_host_with_code(" 123456 ");
    EXPECT_TRUE(library.calls<call::account_register_host_with_totp>().empty()) << "one at a time";
    library.answer<call::account_register_host>({.error = {{{}, "host_registration_totp_required", ""}}});
    result(startup);
    ASSERT_TRUE(wait_until([&] { return !library.calls<call::account_register_host_with_totp>().empty(); }));
    EXPECT_EQ(registration.host().state, HostState::InProgress);
    EXPECT_EQ(std::get<4>(library.calls<call::account_register_host_with_totp>()[0]), "123456");
    library.answer<call::account_register_host_with_totp>({.error = {{{}, "totp_invalid", ""}}});
    EXPECT_EQ(result(added).error(), "totp_invalid");
    EXPECT_TRUE(registration.host().needs_totp);

    added = registration.register_host_with_code("654321");
    library.answer<call::account_register_host_with_totp>({});
    EXPECT_TRUE(result(added));
    EXPECT_EQ(registration.host().state, HostState::Registered);
    EXPECT_FALSE(registration.host().needs_totp);

    std::filesystem::remove_all(home / ".quillomar");
    library.answer<call::client_identity_load>({.error = {{.code = "identity_missing", .message = ""}}});
    EXPECT_EQ(result(registration.register_host_with_code("654321")).error(), "identity_missing");
    EXPECT_TRUE(registration.host().needs_totp);
}

TEST_F(RegistrationTest, MigratesAnOldControllerKeyOnce) {
    sign_in();
    library.answer_always<call::trust_local_status>({.status = {{.has_controller_key = true}}});
    library.answer<call::trust_migrate_controller_key_to_session_custody>(
        {.error = {{.code = "auth_canceled", .message = ""}}});
    result(registration.run_trust_startup_once());
    library.answer<call::trust_migrate_controller_key_to_session_custody>({});
    for (int i = 0; i < 2; ++i) result(registration.run_trust_startup_once());
    EXPECT_EQ(library.calls<call::trust_migrate_controller_key_to_session_custody>().size(), 2);
}

}  // namespace
}  // namespace quillomar::app::testing
