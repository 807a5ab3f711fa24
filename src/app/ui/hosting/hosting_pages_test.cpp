#include <QApplication>
#include <QLineEdit>
#include <fstream>

#include "app/ui/controls/status.h"
#include "app/ui/hosting/grant_expiry_banner.h"
#include "app/ui/hosting/host_settings_page.h"
#include "app/ui/testing/test_window.h"
#include "base/clock.h"
#include "base/testing/environment.h"
#include "base/testing/http_server.h"

namespace quillomar::app::testing {
namespace {

using quillomar::testing::HttpServer;
using HostState = HostRegistration::State;

const std::string kHostId = "c04f9a17d2b84e6690aa51f7e8d13be2";

/// A computer with the test's own host program and service manager, and an account that contains this
/// computer.
class HostingPagesTest : public ::testing::Test {
 protected:
    HostingPagesTest() {
        environment.set("PATH", home.string() + "/bin:" + std::getenv("PATH"));
        environment.set("QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX", std::string(64, 'a'));
        write_program("bin/launchctl", R"(cat "$HOME/.quillomar/service" 2>/dev/null || exit 113)");
        write_program(".quillomar/bin/quillomar-host", R"(
cd "$HOME/.quillomar"
case "$1 $2" in
    "install "*)
        test -e refuse && echo "install FAIL: no desktop" >&2 && exit 1
        printf '\tstate = running\n\tpid = 4242\n' > service; echo key > host.key
        test -e auth || echo '{"mode":"account_trust","one_time_active":0,"password_set":false,"source":"file"}' > auth ;;
    "uninstall "*) rm -f service ;;
    "probe --real") cat permissions 2>/dev/null || echo "  granted_permissions: [Screen, Audio]" ;;
    "auth-config show") cat auth 2>/dev/null || exit 1 ;;
    "auth-config set-mode")
        test "$3" = permanent_password && read -r password && echo "$password" > password
        echo "{\"mode\":\"$3\",\"one_time_active\":1,\"password_set\":$(test -e password && echo true || echo false)}" | tee auth ;;
    "auth-config issue-otc") echo "{\"code\":\"K7QF9D2M\",\"expires_at_ms\":$(($(date +%s) + 600))000}" ;;
esac)");
        test.library.answer_always<call::account_save_session>({});
        test.library.answer_always<call::trust_local_status>({.status = bridge::TrustLocalStatus()});
        test.library.answer_always<call::account_register_device>({});
        test.library.answer_always<call::account_list_devices>({});
        test.library.answer_always<call::client_identity_load>(
            {.error = {{.code = "identity_missing", .message = "no such file"}}});
        test.library.answer_always<call::client_identity_load_or_create>({});
    }
    ~HostingPagesTest() override { std::filesystem::remove_all(home / ".quillomar"); }

    void write_program(const std::string& name, const std::string& script) const {
        std::filesystem::create_directories((home / name).parent_path());
        std::ofstream(home / name) << "#!/bin/sh\n" << script << "\n";
        std::filesystem::permissions(home / name, std::filesystem::perms::owner_all);
    }
    void write_state(const char* name, const std::string& text) const {
        std::filesystem::create_directories((home / ".quillomar" / name).parent_path());
        std::ofstream(home / ".quillomar" / name) << text;
    }
    void set_up_host() {
        write_state("host.key", "key");
        write_state("service", "\tstate = running\n\tpid = 4242\n");
        write_state("auth",
                    R"({"mode":"account_trust","one_time_active":0,"password_set":true,"source":"file"})");
        test.library.answer_always<call::client_identity_load>(identity());
    }
    static bridge::ClientIdentityResult identity() {
        return {.identity = {{.secret_key = {}, .public_key = {}, .device_id = kHostId, .key_path = {}}}};
    }
    void sign_in() {
        const bridge::AccountSession session{.base_url = server.url(),
                                             .access_token = "token",
                                             .user = {{.id = "0b7e",
                                                       .email = "lena@example.org",
                                                       .display_name = "Lena Hoffmann",
                                                       .account_number = "4711"}}};
        result(test.app.account.set_account_session(session, result(test.app.account.begin_sign_in())));
    }
    void wait_until_idle() {
        ASSERT_TRUE(wait_until([&] { return !test.app.this_computer.busy(); }));
        test.process_pending_events();
    }
    QString text(const char* name) { return test.find<QLabel>(name)->text(); }
    const std::filesystem::path home = std::getenv("HOME");
    quillomar::testing::ScopedEnvironment environment;
    std::string display_id = "38419207";
    HttpServer server{[this](const HttpServer::Request&) -> HttpServer::Answer {
        return {.body = R"({"items":[{"hostId":")" + kHostId + R"(","displayId":"12345678"},{"hostId":")" +
                        kHostId + R"(","displayId":")" + display_id + "\"}]}"};
    }};
    TestWindow test;
};

TEST_F(HostingPagesTest, EnableRemoteControlOfThisComputer) {
    test.app.navigator.show(Page::Home);
    test.app.navigator.show(Page::HostSettings);
    ASSERT_TRUE(wait_until([&] { return test.app.this_computer.service().has_value(); }));
    EXPECT_EQ(text("host-no-auth"), "Configurable after you allow this device to be controlled");
    EXPECT_FALSE(test.shows("host-error"));
    EXPECT_FALSE(test.find("host-register")->isEnabled());
    test.save_screenshots("host-off");
    test.click("host-allowed");
    wait_until_idle();
    EXPECT_TRUE(text("host-error").endsWith("please sign in first"));
    EXPECT_FALSE(test.find<AppSwitch>("host-allowed")->on());
    test.save_screenshots("host-refused");

    sign_in();
    test.library.answer_always<call::client_identity_load>(identity());
    test.library.answer_always<call::account_register_host>(
        {.error = {{{}, "host_registration_totp_required", ""}}});
    test.click("host-allowed");
    wait_until_idle();
    EXPECT_FALSE(test.shows("host-error"));
    EXPECT_TRUE(test.find<AppSwitch>("host-allowed")->on());
    EXPECT_EQ(text("host-service-state"), "Helper service running (pid 4242)");
    ASSERT_TRUE(wait_until([&] { return test.shows("host-registration-totp"); }));
    test.click("dialog-secondary");
    EXPECT_EQ(text("host-registration-error"), "Not enabled — needs your verification code");

    test.click("host-register");
    test.type("host-registration-totp", "12a34");
    test.press(Qt::Key_Return);
    EXPECT_EQ(test.find<QLineEdit>("host-registration-totp")->text(), "1234")
        << "an incomplete code isn't sent";
    test.save_screenshots("host-code");
    test.type("host-registration-totp", "1234567");
    test.press(Qt::Key_Return);
    EXPECT_FALSE(test.find("dialog-secondary")->isEnabled());
    test.press(Qt::Key_Escape);
    test.library.answer<call::account_register_host_with_totp>({.error = {{{}, "totp_invalid", ""}}});
    ASSERT_TRUE(wait_until([&] { return test.find("dialog-secondary")->isEnabled(); }));
    test.save_screenshots("host-code-wrong");
    test.type("host-registration-totp", "654321");
    test.click("dialog-primary");
    test.library.answer<call::account_register_host_with_totp>({});
    ASSERT_TRUE(wait_until([&] { return !test.app.this_computer.access_id().isEmpty(); }));
    test.process_pending_events();
    EXPECT_FALSE(test.shows("host-registration-totp"));
    EXPECT_EQ(text("host-registration-state"), "Registered ✓");
    EXPECT_EQ(text("device-display-id-value"), "384 192 07");

    test.click("host-allowed");
    wait_until_idle();
    EXPECT_FALSE(test.find<AppSwitch>("host-allowed")->on());
    write_state("refuse", "");
    test.click("host-allowed");
    wait_until_idle();
    EXPECT_EQ(text("host-error"), "Could not allow remote control: install FAIL: no desktop");
    test.click("host-recheck");
    EXPECT_FALSE(test.shows("host-error"));
    test.click("host-settings-back");
    EXPECT_EQ(test.app.navigator.pages(), std::vector{Page::Home});
}

TEST_F(HostingPagesTest, ExplainHowTheDesktopRestrictsRemoteControl) {
    const struct {
        const char* name;
        const char* probe;
        QString note;
    } cases[] = {
        {"wayland", "  granted_permissions: [Audio]\n", "This computer can't be controlled, because"},
        {"gnome", "  backend: Pipewire\n  granted_permissions: [Screen, InputInject]\n",
         "While this computer's screen is locked"},
        {"x11", "  backend: ScreenCaptureKit\n  granted_permissions: [Screen, InputInject]\n", {}},
    };
    test.library.answer_always<call::account_register_host>({});
    write_state("permissions", cases[0].probe);
    sign_in();
    test.app.navigator.show(Page::Home);
    EXPECT_TRUE(wait_until([&] { return text("home-desktop-note").startsWith(cases[0].note); }))
        << "it is shown before the switch is turned on";
    for (const auto& desktop : cases) {
        write_state("permissions", desktop.probe);
        const auto shows_note = [&](const char* label) {
            return wait_until([&] {
                return text(label).startsWith(desktop.note) &&
                       text(label).isEmpty() == desktop.note.isEmpty();
            });
        };
        test.click("home-allow-remote-control");
        EXPECT_TRUE(shows_note("home-desktop-note")) << desktop.name;
        wait_until_idle();
        test.save_screenshots(QString("this-device-") + desktop.name);
        test.app.navigator.show(Page::HostSettings);
        EXPECT_TRUE(shows_note("host-desktop-note")) << desktop.name;
        test.save_screenshots(QString("host-") + desktop.name);
        test.app.navigator.leave(Page::HostSettings);
    }
}

TEST_F(HostingPagesTest, AskForTheCodeWhenTheUserReturnsToThePage) {
    sign_in();
    test.library.answer_always<call::client_identity_load>(identity());
    test.library.answer_always<call::account_register_host>(
        {.error = {{{}, "host_registration_totp_required", ""}}});
    test.app.navigator.show(Page::Home);
    ASSERT_TRUE(wait_until([&] { return test.app.this_computer.service().has_value(); }));
    test.app.this_computer.set_hosting_enabled(true);  // not with a click, which could wait until it is done
    test.app.navigator.show(Page::Settings);
    ASSERT_TRUE(wait_until([&] { return test.app.registration.host().needs_totp; }));
    wait_until_idle();
    EXPECT_FALSE(test.shows("host-registration-totp"));
    test.app.navigator.leave(Page::Settings);
    ASSERT_TRUE(wait_until([&] { return test.shows("host-registration-totp"); }));
    test.click("dialog-secondary");
    EXPECT_EQ(test.find<StatusStrip>("home-notice")->items()[0].text.to_string(),
              "Other computers can't connect to this one yet. Not enabled — needs your verification code");
    test.save_screenshots("this-device-needs-code");
}

TEST_F(HostingPagesTest, SayThatTheComputerBelongsToAnotherAccount) {
    set_up_host();
    display_id = "";
    const bridge::AccountErrorInfo conflict{bridge::AccountErrorKind::OwnershipConflict, "ownership_conflict",
                                            ""};
    test.library.answer_always<call::account_register_host>({.error = conflict});
    test.library.answer_always<call::account_register_device>({.error = conflict});
    sign_in();
    test.app.navigator.show(Page::Home);
    EXPECT_TRUE(wait_until([&] { return text("home-no-access-id").contains("belongs to another account"); }));
    EXPECT_FALSE(test.shows("home-notice")) << "devices of the other account can connect";
    test.save_screenshots("this-device-of-another-account");

    test.click("home-allow-remote-control");
    EXPECT_TRUE(wait_until([&] { return text("home-no-access-id").contains("If you allow"); }));
}

TEST_F(HostingPagesTest, TakeOverTheServiceOfAnotherAccount) {
    const std::filesystem::path settings = home / "Library/LaunchAgents/com.quillomar.host.plist";
    std::filesystem::create_directories(settings.parent_path());
    std::ofstream(settings) << R"(<plist><dict><key>Label</key><string>com.quillomar.host</string>
        <key>ProgramArguments</key><array><string>/bin/true</string></array>
        <key>EnvironmentVariables</key><dict><key>QUILLOMAR_HOST_PRESENCE_ACCOUNT_ID</key>
        <string>another id</string></dict></dict></plist>)";
    set_up_host();
    write_state("service", "\tstate = running\n\tpid = 1\n");
    test.library.answer_always<call::account_register_host>({});
    sign_in();
    const auto& service = test.app.this_computer.service();
    EXPECT_TRUE(wait_until([&] { return service && service->pid == 4242; })) << "it is installed again";
    std::filesystem::remove(settings);
}

TEST_F(HostingPagesTest, ShowAuthorizationAndTheDaemonsStatus) {
    set_up_host();
    const auto now = std::to_string(base::unix_time_ms());
    write_state(
        "host_status.json",
        R"({"schema_version":1,"pid":4242,"started_at_ms":)" +
            std::to_string(base::unix_time_ms() - 3'725'000) + R"(,"written_at_ms":)" + now +
            R"(,"host_version":"1.4.2","bind_addr":"0.0.0.0:21230","lan_addr":"192.168.1.20:21230",)"
            R"("pops":[{"region":"eu-central","relay_live":true},{"region":"ap-east","relay_live":false}],)"
            R"("trust":{"verified":true,"epoch":12,"controllers":3}})");
    std::string log;
    for (int i = 1; i <= 40; ++i)
        log += "[host] relay eu-central: heartbeat " + std::to_string(i) + " answered after 18 ms\n";
    write_state("logs/host.err.log", log);
    sign_in();
    test.library.answer_always<call::account_register_host>({});
    test.app.navigator.show(Page::HostSettings);
    ASSERT_TRUE(wait_until([&] { return !test.app.this_computer.access_id().isEmpty(); }));
    ASSERT_TRUE(wait_until([&] { return test.app.registration.host().state == HostState::Registered; }));
    ASSERT_TRUE(wait_until([&] {
        return test.find("host-chips")->accessibleName() ==
               "Running · 4242, Permissions missing: 2, Starts at login";
    }));
    test.app.this_computer.update_account_hosts({});  // like before the registration
    test.process_pending_events();
    EXPECT_EQ(text("device-display-id-value"), "384 192 07");
    EXPECT_EQ(text("host-trust"), "· epoch 12 · 3 controllers");
    EXPECT_EQ(text("host-uptime"), "uptime 1h 2m · 192.168.1.20:21230");
    test.save_screenshots("host-on");
    test.click("host-copy-access-id");
    EXPECT_EQ(copied_text(), "38419207");

    test.click("host-auth-password");
    test.type("host-password", "seven77");
    test.click("dialog-primary");
    test.save_screenshots("host-password");
    test.type("host-password", "eight888");
    test.press(Qt::Key_Return);
    EXPECT_TRUE(test.find("host-password-again")->hasFocus()) << "it is still empty";
    test.type("host-password-again", "eight889");
    test.press(Qt::Key_Return);
    EXPECT_TRUE(test.shows("host-password")) << "the two passwords differ";
    test.type("host-password-again", "eight888");
    test.press(Qt::Key_Return);
    wait_until_idle();
    EXPECT_EQ(text("host-auth-password-subtitle"), "Password set — click to change");

    test.click("host-auth-one-time");
    wait_until_idle();
    EXPECT_EQ(text("host-auth-one-time-subtitle"), "Active one-time connection codes: 1 — issue below");
    test.click("host-issue-code");
    EXPECT_EQ(test.find<QLineEdit>("host-one-time-code")->text(), "K7QF9D2M");
    EXPECT_EQ(test.find<QLineEdit>("host-one-time-id")->text().toStdString(), kHostId);
    test.save_screenshots("host-one-time-code");
    test.click("dialog-primary");

    test.window.resize(1280, 1400);
    test.click("host-log-toggle");
    ASSERT_TRUE(wait_until([&] { return test.shows("host-log-lines"); }));
    test.save_screenshots("host-log");
    test.click("host-log-copy");
    EXPECT_TRUE(copied_text().endsWith("heartbeat 40 answered after 18 ms"));
    test.window.resize(400, 1400);
    test.save_screenshots("host-narrow");
}

TEST_F(HostingPagesTest, GivesTheDaemonTimeForItsRelaysAndControllers) {
    RuntimeStatusCard card;
    const struct {
        std::int64_t uptime_ms;
        HostTrustStatus trust;
        QString shown;
        QString relays;
    } cases[] = {{30'000, {}, "Checking…", "eu: Checking…, ap"},
                 {150'000, {}, "Unverified", "eu, ap"},
                 {30'000, {.epoch = 12}, "Unverified", "eu: Checking…, ap"},
                 {30'000, {.verified = true, .epoch = 12}, "Verified", "eu: Checking…, ap"}};
    for (const auto& each : cases) {
        HostRuntimeStatus status;
        status.written_at_ms = each.uptime_ms;
        status.trust = each.trust;
        status.pops = {{.region = "eu", .relay_live = false}, {.region = "ap", .relay_live = true}};
        card.show_status(status, each.uptime_ms);
        EXPECT_EQ(card.findChild<Label*>("host-verified")->text(), each.shown);
        EXPECT_EQ(card.findChild<StatusChipRow*>("host-pops")->accessibleName(), each.relays);
    }
}

TEST_F(HostingPagesTest, ShowTheAccessIdOnTheHomePage) {
    test.app.navigator.show(Page::Home);
    ASSERT_TRUE(wait_until([&] { return test.app.this_computer.service().has_value(); }));
    EXPECT_TRUE(test.shows("home-no-access-id"));
    EXPECT_EQ(text("home-password-status"), "Not set");
    test.save_screenshots("this-device-off");
    test.click("home-allow-remote-control");
    wait_until_idle();
    ASSERT_TRUE(test.app.navigator.notice());
    EXPECT_TRUE(test.app.navigator.notice()->text.to_string().endsWith("please sign in first"));
    test.app.navigator.dismiss_notice();

    sign_in();
    ASSERT_TRUE(wait_until([&] { return test.app.registration.host().state == HostState::Unavailable; }));
    set_up_host();  // like on the command line, which doesn't register the computer
    auto* const allowed = test.find<AppSwitch>("home-allow-remote-control");
    ASSERT_TRUE(wait_until([&] { return allowed->on(); })) << "the state is checked periodically";
    EXPECT_EQ(text("home-no-access-id"), "No access ID yet. Finish the setup to get one.");
    test.app.navigator.show(Page::HostSettings);
    ASSERT_TRUE(wait_until([&] { return text("host-registration-state") == "Not registered"; }));
    test.app.navigator.leave(Page::HostSettings);
    test.click("home-allow-remote-control");
    wait_until_idle();
    EXPECT_FALSE(allowed->on());
    test.library.answer_always<call::account_register_host>({});
    test.click("home-allow-remote-control");
    ASSERT_TRUE(wait_until([&] { return test.shows("home-access-id"); }));
    wait_until_idle();  // the registration may have been repeated before the switch has moved
    wait_until([&] { return test.app.this_computer.auth().has_value(); });
    result(test.app.device_list.load_device_list());
    test.process_pending_events();
    EXPECT_EQ(test.find("home-access-id")->accessibleName(), "384 192 07");
    EXPECT_EQ(text("home-technical-id"), "c04f9a17…3be2");
    EXPECT_TRUE(allowed->on());
    const auto report_controllers = [&](const std::string& number) {
        write_state("host_status.json",
                    R"({"schema_version":1,"pid":4242,"started_at_ms":0,"written_at_ms":)" +
                        std::to_string(base::unix_time_ms()) +
                        R"(,"host_version":"4.1.36","bind_addr":"","pops":[],)"
                        R"("trust":{"verified":true,"epoch":12,"controllers":)" +
                        number + "}}");
    };
    report_controllers("3");
    EXPECT_TRUE(wait_until([&] { return text("home-trust-strip") == "Authorized controllers: 3"; }));
    test.save_screenshots("this-device-on");
    report_controllers("0");
    EXPECT_TRUE(wait_until([&] { return text("home-trust-strip") == "Trust Center"; }))
        << "the host doesn't count";
    test.click("home-access-id-copy");
    EXPECT_EQ(copied_text(), "38419207");
    test.click("home-password-eye");
    EXPECT_EQ(text("home-password-status"), "Configured");
    test.click("home-allow-remote-control");
    EXPECT_TRUE(wait_until([&] { return test.shows("home-no-access-id"); }));
    EXPECT_FALSE(test.shows("home-access-id")) << "nobody can connect with it now";
    test.click("home-unattended-access");
    EXPECT_EQ(test.app.navigator.pages().back(), Page::HostSettings);
}

TEST_F(HostingPagesTest, ShowTheIdentityWithoutASignIn) {
    test.app.navigator.show(Page::Connect);
    EXPECT_EQ(text("identity-access-state"), "—");
    test.click("identity-advanced-toggle");
    EXPECT_EQ(text("identity-technical-state"), "—") << "a computer that was never a host shows no error";
    EXPECT_EQ(text("identity-password-state"), "Not enabled");
    EXPECT_FALSE(test.shows("identity-allow-remote-control"));

    set_up_host();
    write_state("auth",
                R"({"mode":"permanent_password","one_time_active":0,"password_set":true,"source":"file"})");
    result(test.app.this_computer.refresh());
    test.process_pending_events();
    EXPECT_EQ(text("identity-access-state"), "Sign in to see it");
    EXPECT_EQ(text("identity-password-state"), "Enabled");
    test.save_screenshots("identity");
    test.click("identity-technical-host-id-copy");
    EXPECT_EQ(copied_text().toStdString(), kHostId);

    // The notification on the controlled computer tells its user to do this.
    test.click("identity-allow-remote-control");
    wait_until_idle();
    EXPECT_FALSE(std::filesystem::exists(home / ".quillomar/service"));
    EXPECT_TRUE(wait_until([&] { return !test.shows("identity-allow-remote-control"); }));
}

TEST_F(HostingPagesTest, WarnOfAnExpiringGrant) {
    auto* const banner = new GrantExpiryBanner;
    banner->setParent(&test.window);
    banner->show_expiry({});
    EXPECT_TRUE(banner->isHidden());
    const auto day = base::parse_rfc3339("2025-03-07T08:05:00Z").value();
    banner->show_expiry({.kind = GrantExpiryKind::Expiring, .not_after = day});
    banner->setGeometry(20, 20, 520, banner->heightForWidth(520));
    EXPECT_TRUE(test.shows("home-grant-expiring"));
    test.save_screenshots("grant-expiring");
    banner->show_expiry({.kind = GrantExpiryKind::Lapsed, .not_after = day});
    EXPECT_TRUE(test.shows("home-grant-lapsed"));
    test.save_screenshots("grant-lapsed");
}

}  // namespace
}  // namespace quillomar::app::testing
