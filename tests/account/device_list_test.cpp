#include "app/core/home/device_list.h"

#include <fstream>

#include "app/core/account/account_dialogs.h"
#include "app/core/account/registration.h"
#include "app/core/testing/fake_library.h"
#include "app_login.h"
#include "base/environment.h"
#include "base/stored_file.h"
#include "base/testing/temporary_folder.h"
#include "service_answers.h"

/// Tests the list of the account's computers on the home page.
namespace quillomar::testing {
namespace {

using app::testing::result;
using app::testing::wait_until;
using Kind = app::bridge::AccountErrorKind;
namespace call = app::call;
namespace bridge = app::bridge;

constexpr const char* kAda = "ada@example.com";
constexpr const char* kPassword = "correct horse";

const std::string kClientId(32, 'c');
const std::string kHostId(32, 'a');

bridge::DeviceListItem device(const char* id, const std::string& registered_as = "") {
    bridge::DeviceListItem device;
    device.id = id;
    device.palvenor_id = registered_as;
    return device;
}

class DeviceListTest : public ::testing::Test {
 protected:
    DeviceListTest() {
        app::set_language(app::Language::English);
        service.add_user_with_totp(kAda, kPassword);
        library.answer_always<call::account_save_session>({});
        library.answer_always<call::account_register_device>({});
        library.answer_always<call::client_identity_load>(identity(kClientId));
        library.answer_always<call::client_identity_load_or_create>(identity(kClientId));
        result(account.set_account_session(log_in(service, account, kAda, kPassword), 0));
    }
    static bridge::ClientIdentityResult identity(const std::string& id) {
        return {.identity = {{.secret_key = {}, .public_key = {}, .device_id = id, .key_path = {}}}};
    }
    void load(const bridge::AccountDeviceListResult& answer) {
        library.answer<call::account_list_devices>(answer);
        result(devices.load_device_list());
    }
    std::vector<std::string> ids() const {
        std::vector<std::string> ids;
        for (const auto& device : devices.known().devices) ids.push_back(device.id);
        return ids;
    }

    AccountService service;
    app::testing::FakeLibrary library;
    app::Navigator navigator;
    app::AccountSessionManager account{library};
    app::AccountDialogs dialogs{account, navigator};
    app::Registration registration{library, account};
    app::DeviceList devices{library, account, dialogs, registration};
};

TEST_F(DeviceListTest, LeavesThisComputerOut) {
    service.add_host(kAda, crypto::Ed25519PublicKey{1}, "office");
    int loads = 0;
    QObject::connect(&devices, &app::DeviceList::loaded, [&] { ++loads; });
    load({.devices = {device("other", kHostId), device("this", kClientId)}});
    EXPECT_EQ(ids(), std::vector<std::string>{"other"});
    EXPECT_EQ(loads, 1);
    ASSERT_EQ(devices.known().hosts.size(), 1);
    EXPECT_EQ(devices.known().hosts[0].device_label, "office");
    EXPECT_EQ(devices.known().hosts[0].display_id.value_or("").size(), 8);

    account.local_sign_out();
    EXPECT_TRUE(devices.known().devices.empty() && devices.known().hosts.empty());
}

TEST_F(DeviceListTest, LeavesThisComputerOutUnderBothIds) {
    const TemporaryFolder home;
    base::set_data_home(home.path());
    std::filesystem::create_directories(home / ".quillomar");
    std::ofstream(home / ".quillomar/host.key") << "key";
    // The app requests the device's own key after this one.
    library.answer<call::client_identity_load>(identity(kHostId));
    load({.devices = {device("before", kClientId), device("since", kHostId), device("other", "123")}});
    EXPECT_EQ(ids(), std::vector<std::string>{"other"});
    base::set_data_home(std::nullopt);
}

TEST_F(DeviceListTest, LeavesThisComputerOutUnderTheKeyOfEarlierVersions) {
    const std::string shared_id(32, 'd');
    // The account's own device key, the key that all accounts shared in earlier versions, and the host's key
    for (const std::string& id : {kClientId, shared_id, kHostId})
        library.answer<call::client_identity_load>(identity(id));
    load({.devices = {device("own", kClientId), device("shared", shared_id), device("host", kHostId),
                      device("other", "123")}});
    EXPECT_EQ(ids(), std::vector<std::string>{"other"});
}

TEST_F(DeviceListTest, ReportsWhyItIsOutdated) {
    load({.devices = {device("other")}});
    load({.error = {{Kind::ServerError, "busy", ""}}});
    EXPECT_EQ(devices.error().to_string(), "Failed to load devices. Check your network and try again.");
    EXPECT_EQ(ids(), std::vector<std::string>{"other"});

    load({.devices = {device("other")}});
    library.answer<call::account_list_devices>({.error = {{Kind::ServerError, "busy", ""}}});
    result(devices.refresh_in_background());
    EXPECT_TRUE(devices.error().empty()) << "errors of background refreshes aren't shown";
    library.answer<call::account_list_devices>({.devices = {device("new")}});
    result(devices.refresh_in_background());
    EXPECT_EQ(ids(), std::vector<std::string>{"new"});

    service.override_answer("GET /api/me/hosts", account::refusal(503, "busy"));
    load({});
    EXPECT_EQ(devices.error().to_string(), "Failed to load devices. Check your network and try again.");
    EXPECT_FALSE(devices.loading());

    load({.error = {{Kind::ServerError, "client_version_unsupported", ""}}});
    EXPECT_EQ(devices.error().to_string(),
              "This client version is no longer supported. Please upgrade and sign in again.");
    EXPECT_TRUE(account.required_update.upgrade_required());
}

TEST_F(DeviceListTest, TimesOutOnASilentServiceAndRetries) {
    devices.timeout = std::chrono::milliseconds(50);
    result(devices.load_device_list());
    EXPECT_EQ(devices.error().to_string(), "Failed to load devices. Check your network and try again.");
    devices.timeout = std::chrono::seconds(15);
    const auto loaded = devices.load_device_list();
    EXPECT_TRUE(devices.loading());
    EXPECT_TRUE(wait_until([&] { return library.calls<call::account_list_devices>().size() == 2; }));
    library.answer<call::account_list_devices>({.devices = {device("too late")}});
    library.answer<call::account_list_devices>({.devices = {device("other")}});
    result(loaded);
    EXPECT_EQ(ids(), std::vector<std::string>{"other"});
}

TEST_F(DeviceListTest, EndsAnExpiredSession) {
    load({.error = {{Kind::TokenExpired, "token_expired", ""}}});
    EXPECT_FALSE(account.session());
    EXPECT_FALSE(devices.loading());
    EXPECT_EQ(account.take_pending_sign_in_notice().to_string(),
              "Your session has expired. Please sign in again.");
}

TEST_F(DeviceListTest, ReportsWhyOthersCantFindThisComputer) {
    const std::pair<bridge::AccountErrorInfo, const char*> cases[] = {
        {{Kind::QuotaExceeded, "quota", "no"}, "Device limit reached. Please contact your administrator."},
        {{Kind::ServerError, "broken", ""}, "Automatic registration of this device failed"}};
    result(registration.register_device_once());
    for (const auto& [error, text] : cases) {
        library.answer<call::account_register_device>({.error = error});
        load({});
        EXPECT_EQ(devices.registration_notice().to_string(), text);
    }
    load({});
    EXPECT_TRUE(devices.registration_notice().empty());

    base::store_file(*base::state_folder() / "host.key", bytes_of("key")).value();
    library.answer<call::account_register_device>({.error = {{Kind::OwnershipConflict, "taken", ""}}});
    load({});
    EXPECT_TRUE(devices.registration_notice().empty()) << "devices of the host's account can find it";
}

}  // namespace
}  // namespace quillomar::testing
