#include <fstream>

#include "app/core/common/client_library.h"
#include "app/core/hosting/this_computer.h"
#include "app_login.h"
#include "base/files.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"
#include "base/udp_socket.h"
#include "platform/testing/virtual_display.h"
#include "scoped_network_namespace.h"

/// Makes this computer a host of the account, with the real daemon, service manager and client library.
namespace quillomar::testing {
namespace {

using app::HostAuthModeOption;
using app::testing::wait_until;
using HostState = app::HostRegistration::State;

constexpr const char* kAda = "ada@example.com";
constexpr const char* kBob = "bob@example.com";
constexpr const char* kPassword = "correct horse";

/// Waits longer than result(), because programs take time to start on a busy machine.
template <typename T>
T patient_result(const QFuture<T>& future) {
    for (int i = 0; i < 5 && !future.isFinished(); ++i) wait_until([&] { return future.isFinished(); });
    return app::testing::result(future);
}

class HostingTest : public ::testing::Test {
 protected:
    HostingTest() {
        const std::filesystem::path host = HOST_PROGRAM;
        environment_.set("HOME", home_.path());
        environment_.set("XDG_RUNTIME_DIR", home_.path());
        environment_.unset("XDG_CONFIG_HOME");
        environment_.unset("DBUS_SESSION_BUS_ADDRESS");
        environment_.set("PATH", host.parent_path().string() + ":" + std::getenv("PATH"));
        for (const auto& [name, value] : AccountService::app_settings()) environment_.set(name, value);
        std::filesystem::create_directories(home_ / ".quillomar/bin");
        std::filesystem::create_symlink(host, home_ / ".quillomar/bin/quillomar-host");
    }

    void sign_in(const char* email) {
        patient_result(account_.set_account_session(log_in(service_, account_, email, kPassword), 0));
    }

    /// All tests share a network, because threads of the client library remain in the first one.
    static const e2e::ScopedNetworkNamespace& network() {
        static const e2e::ScopedNetworkNamespace network{{}};
        return network;
    }

    const e2e::ScopedNetworkNamespace& network_ = network();
    VirtualDisplay display_;
    ScopedEnvironment environment_;
    TemporaryFolder home_;
    AccountService service_;
    app::ClientLibrary library_{CLIENT_LIBRARY};
    app::AccountSessionManager account_{library_};
    app::Registration registration_{library_, account_};
    app::ThisComputer computer_{library_, account_, registration_};
};

TEST_F(HostingTest, IsEnabledAndRegisteredWithTheCode) {
    service_.add_user_with_totp(kAda, kPassword);
    sign_in(kAda);

    // Simulates the host of another user.
    const auto port = base::UdpSocket::bind({base::IpAddress::v4(127, 0, 0, 1), 21230});
    ASSERT_TRUE(port);
    const auto enabled = patient_result(computer_.set_hosting_enabled(true));
    ASSERT_TRUE(enabled) << enabled.error().text().to_string().toStdString() << enabled.error().detail;
    ASSERT_TRUE(computer_.service());
    EXPECT_TRUE(computer_.service()->running);
    EXPECT_TRUE(patient_result(computer_.probe_host_permissions()).probed);
    EXPECT_EQ(registration_.host().state, HostState::Failed);
    EXPECT_EQ(registration_.host().error, "host_registration_totp_required");

    EXPECT_TRUE(
        patient_result(registration_.register_host_with_code(QString::fromStdString(service_.code(kAda)))));
    EXPECT_TRUE(wait_until([&] { return computer_.access_id().size() == 8; }));
    EXPECT_TRUE(wait_until([&] { return service_.lists_as_online(computer_.host_id()); }))
        << "the account's other computers can connect to it";

    EXPECT_TRUE(
        patient_result(computer_.set_host_auth_mode(HostAuthModeOption::PermanentPassword, "correct horse")));
    EXPECT_TRUE(computer_.auth()->password_set);
    EXPECT_TRUE(patient_result(computer_.set_host_auth_mode(HostAuthModeOption::OneTime)));
    EXPECT_FALSE(patient_result(computer_.issue_one_time_code())->code.empty());
    EXPECT_EQ(computer_.auth()->one_time_active, 1);

    EXPECT_TRUE(patient_result(computer_.set_hosting_enabled(false)));
    EXPECT_EQ(computer_.service(), app::HelperServiceStatus());
    EXPECT_TRUE(wait_until([&] { return !service_.lists_as_online(computer_.host_id()); }));
}

TEST_F(HostingTest, StillTrustsItsOwnerAfterAnotherUserHasTurnedItOffAndOn) {
    for (const char* const email : {kAda, kBob}) service_.add_user_with_totp(email, kPassword);
    // The host stores this list only if it belongs to the account that the host trusts.
    const std::filesystem::path trusted_controllers = home_ / ".quillomar/trusted_controllers_v4";
    const auto has_list = [&] { return std::filesystem::exists(trusted_controllers); };
    sign_in(kAda);
    ASSERT_TRUE(patient_result(computer_.set_hosting_enabled(true)));
    ASSERT_TRUE(
        patient_result(registration_.register_host_with_code(QString::fromStdString(service_.code(kAda)))));
    ASSERT_TRUE(wait_until(has_list));

    account_.local_sign_out();
    sign_in(kBob);
    ASSERT_TRUE(patient_result(computer_.set_hosting_enabled(false)));
    std::filesystem::remove(trusted_controllers);
    // Simulates an update since then that has changed the address of the account service.
    const std::filesystem::path removed_service = home_ / ".quillomar/removed_service.plist";
    std::string settings = base::read_text_file(removed_service, 1 << 16).value();
    settings.replace(settings.find(service_.url()), service_.url().size(), "http://127.0.0.1:1");
    std::ofstream(removed_service) << settings;
    ASSERT_TRUE(patient_result(computer_.set_hosting_enabled(true)));
    EXPECT_EQ(registration_.host().error, "ownership_conflict");
    EXPECT_TRUE(wait_until(has_list)) << "Ada's devices can connect";
}

}  // namespace
}  // namespace quillomar::testing
