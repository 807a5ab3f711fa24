#include "app/core/hosting/host_helper.h"

#include <gtest/gtest.h>

#include <fstream>

#include "app/core/account/account_session_manager.h"
#include "app/core/hosting/host_launch_config.h"
#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"
#include "base/environment.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::app::testing {
namespace {

using Mode = HostAuthModeOption;

const std::string kKey(64, 'a');

/// A host program whose output the test defines.
class HostHelperTest : public ::testing::Test {
 protected:
    HostHelperTest() {
        set_language(Language::English);
        base::set_data_home(home.path());
        environment.set("QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX", kKey);
        library.answer_always<call::account_save_session>({});
        std::filesystem::create_directories(program.parent_path());
        std::ofstream(program) << "there";
    }
    ~HostHelperTest() override { base::set_data_home(std::nullopt); }

    void sign_in(const bridge::UserProfile& user) {
        const bridge::AccountSession session{
            .base_url = " http://127.0.0.1:1 ", .access_token = "token", .user = user};
        result(account.set_account_session(session, result(account.begin_sign_in())));
    }
    template <typename T>
    static std::string message(const HostResult<T>& answer) {
        return answer ? "" : answer.error().text().to_string().toStdString();
    }
    HostResult<HostAuthStatus> auth_from(const std::string& output) {
        next_result = {.output = output};
        return result(helper.read_host_auth_config());
    }

    quillomar::testing::TemporaryFolder home;
    quillomar::testing::ScopedEnvironment environment;
    const std::filesystem::path program = home / ".quillomar/bin/quillomar-host";
    FakeLibrary library;
    AccountSessionManager account{library};
    HelperRunResult next_result;
    std::vector<QStringList> calls;
    QString input;
    HostHelper helper{account, [this](const QString&, const QStringList& arguments, const QString& given) {
                          calls.push_back(arguments);
                          input = given;
                          return QtFuture::makeReadyFuture(HostResult<HelperRunResult>(next_result));
                      }};
};

const bridge::UserProfile kAda{
    .id = "0b7e", .email = " ada@example.com ", .display_name = "Ada", .account_number = "4711"};

TEST_F(HostHelperTest, InstallsTheServiceWithTheAccountsSettings) {
    EXPECT_EQ(message(result(helper.enable_hosting())),
              "Could not allow remote control: please sign in first");
    sign_in({.id = "0b7e", .email = "ada@example.com", .display_name = "Ada"});
    EXPECT_NE(message(result(helper.enable_hosting())).find("no number yet"), std::string::npos);
    EXPECT_TRUE(calls.empty()) << "the service is installed only with complete settings";

    sign_in(kAda);
    EXPECT_TRUE(result(helper.enable_hosting()));
    const QString state = QString::fromStdString(home / ".quillomar/");
    const QStringList expected{
        "install",
        "0.0.0.0:21230",
        "--real",
        "--env=QUILLOMAR_HOST_ACCOUNT_ID=ada@example.com",
        "--env=QUILLOMAR_HOST_ACCOUNT_NUMBER=4711",
        "--env=QUILLOMAR_HOST_PRESENCE_ACCOUNT_ID=0b7e",
        "--env=QUILLOMAR_BACKEND_API_BASE=http://127.0.0.1:1",
        "--env=QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX=" + QString::fromStdString(kKey),
        "--env=QUILLOMAR_TRUSTED_CONTROLLERS_V2_SNAPSHOT_PATH=" + state + "trusted_controllers_v2",
        "--env=QUILLOMAR_TRUSTED_CONTROLLERS_V3_SNAPSHOT_PATH=" + state + "trusted_controllers_v3",
        "--env=QUILLOMAR_TRUSTED_CONTROLLERS_V4_SNAPSHOT_PATH=" + state + "trusted_controllers_v4",
        "--env=QUILLOMAR_TRUST_SNAPSHOT_FLOOR_PATH=" + state + "trust_snapshot_floor"};
    EXPECT_EQ(calls.back(), expected);

    next_result = {.exit_code = 1, .errors = "install FAIL: no desktop\nsecond line\n"};
    EXPECT_EQ(message(result(helper.enable_hosting())),
              "Could not allow remote control: install FAIL: no desktop");
    EXPECT_EQ(message(result(helper.disable_hosting())),
              "Could not turn off remote control: install FAIL: no desktop");
    EXPECT_EQ(calls.back(), QStringList{"uninstall"});
}

TEST_F(HostHelperTest, RejectsMalformedVerificationKeys) {
    EXPECT_EQ(snapshot_verify_keys(""), kKey);
    EXPECT_EQ(snapshot_verify_keys(" " + kKey + " , " + kKey), kKey + "," + kKey);
    for (const std::string& bad : {kKey + ",", kKey + "a", std::string(64, 'g')})
        EXPECT_TRUE(message(snapshot_verify_keys(bad)).ends_with("malformed")) << bad;
    environment.unset("QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX");
    EXPECT_FALSE(snapshot_verify_keys(" "));
}

TEST_F(HostHelperTest, ParsesTheServiceManagersOutput) {
    const auto status = [&] { return result(helper.read_helper_service_status()).value(); };
    next_result = {.exit_code = 113};
    EXPECT_EQ(status(), HelperServiceStatus());
    next_result = {.output = "com.quillomar.host = {\n\tstate = running\n\tpid = 4242\n\tpid = 1\n}\n"};
    EXPECT_EQ(status(), (HelperServiceStatus{.installed = true, .running = true, .pid = 4242}));
    next_result = {.output = "\tstate = running soon\n\tpid = none\n\tpid = 7\n"};
    EXPECT_EQ(status(), (HelperServiceStatus{.installed = true}));
}

TEST_F(HostHelperTest, ProbesPermissionsAndDesktops) {
    environment.set("XDG_DATA_DIRS", home.path().string());
    next_result = {.output = "  displays: 1\n  granted_permissions: [Screen, Audio]\n"};
    EXPECT_EQ(result(helper.probe_host_permissions()),
              (HostPermissionProbe{.screen_granted = true, .probed = true}));
    std::filesystem::create_directories(home / "xsessions");
    next_result = {.output = "  backend: Pipewire\n  granted_permissions: [Screen, InputInject]\n"};
    HostPermissionProbe gnome{.screen_granted = true, .input_granted = true, .probed = true, .wayland = true};
    EXPECT_EQ(result(helper.probe_host_permissions()), gnome);
    std::ofstream(home / "xsessions/gnome-xorg.desktop") << "[Desktop Entry]";
    gnome.x11_offered = true;
    EXPECT_EQ(result(helper.probe_host_permissions()), gnome);
    next_result.exit_code = 1;
    EXPECT_EQ(result(helper.probe_host_permissions()), HostPermissionProbe());
}

TEST_F(HostHelperTest, ReadsTheAuthorizationMode) {
    EXPECT_EQ(
        auth_from(R"({"mode":"one_time","one_time_active":2.9,"password_set":true,"source":"env"})"),
        (HostAuthStatus{.mode = Mode::OneTime, .password_set = true, .one_time_active = 2, .source = "env"}));
    EXPECT_EQ(auth_from(R"({"mode":"account_trust","password_set":null})"),
              (HostAuthStatus{.mode = Mode::AccountTrust, .source = "unknown"}));
    EXPECT_EQ(message(auth_from(R"({"mode":"owner"})")),
              "The helper program uses an unknown authorization method: owner");
    EXPECT_EQ(message(auth_from("[1]\nmore")), "The helper program's answer could not be read: [1]");
    EXPECT_EQ(message(auth_from(R"({"mode":"one_time","one_time_active":"two"})")),
              "Action failed. Please try again.");
}

TEST_F(HostHelperTest, SetsTheAuthorizationMode) {
    next_result = {.output = R"({"ok":true})"};
    EXPECT_EQ(message(result(helper.set_host_auth_mode(Mode::PermanentPassword, "seven77"))),
              "The permanent password must be at least 8 characters");
    EXPECT_FALSE(result(helper.set_host_auth_mode(Mode::AccountTrust, "password")));
    EXPECT_TRUE(calls.empty());
    EXPECT_TRUE(result(helper.set_host_auth_mode(Mode::PermanentPassword, "eight888")));
    EXPECT_EQ(calls.back(), (QStringList{"auth-config", "set-mode", "permanent_password"}));
    EXPECT_EQ(input, "eight888\n") << "command-line arguments are visible to all users";

    next_result = {.output = R"({"code":"K7QF-9D2M","expires_at_ms":1767225600000})"};
    EXPECT_EQ(result(helper.issue_one_time_code())->expires_at_ms, 1767225600000);
    next_result = {.output = R"({"code":"K7QF-9D2M"})"};
    EXPECT_EQ(message(result(helper.issue_one_time_code())),
              "The helper program's one-time connection code could not be read");
}

TEST_F(HostHelperTest, ReportsThePathOfAMissingProgram) {
    std::filesystem::remove(program);
    EXPECT_NE(message(result(helper.disable_hosting())).find(program.string()), std::string::npos);
    std::ofstream(program) << "there";
    EXPECT_TRUE(result(helper.disable_hosting()));
    std::filesystem::remove(program);
    EXPECT_TRUE(result(helper.disable_hosting())) << "the path is remembered";
}

TEST(RunHostHelperTest, ReturnsTheCompleteOutput) {
    const auto run = [](const QString& script, const QString& given = {}) {
        return result(run_host_helper("sh", {"-c", script}, given));
    };
    // The output is larger than a pipe's buffer, so both streams must be read at the same time.
    const auto much =
        run("read word; head -c 300000 /dev/zero | tr '\\0' x >&2; echo $word; exit 3", "hello\n");
    ASSERT_TRUE(much);
    EXPECT_EQ(much->exit_code, 3);
    EXPECT_EQ(much->output, "hello\n");
    set_language(Language::TraditionalChinese);
    EXPECT_EQ(run("echo $LANGUAGE")->output, "zh-TW\n") << "the program uses the app's language";
    set_language(Language::English);
    EXPECT_EQ(much->errors.size(), 300000);
    EXPECT_FALSE(run("printf '\\377'")) << "not UTF-8";
    EXPECT_EQ(run("kill -9 $$")->exit_code, -1);
    EXPECT_FALSE(result(run_host_helper("/nowhere/program", {}, {})));
}

}  // namespace
}  // namespace quillomar::app::testing
