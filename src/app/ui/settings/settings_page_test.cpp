#include <QGuiApplication>
#include <QLineEdit>

#include "app/core/common/app_logger.h"
#include "app/core/testing/browser.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/popover_menu.h"
#include "app/ui/testing/test_window.h"
#include "base/testing/http_server.h"

namespace quillomar::app::testing {
namespace {

using quillomar::testing::HttpServer;
using Kind = bridge::AccountErrorKind;

class SettingsPageTest : public ::testing::Test {
 protected:
    void open(const std::string& tenant_role = "OWNER") {
        test.library.answer_always<call::account_save_session>({});
        const bridge::AccountSession session{.base_url = server.url(),
                                             .access_token = "token",
                                             .user = {{.id = "lena",
                                                       .email = "lena@example.org",
                                                       .display_name = "Lena Hoffmann",
                                                       .role = bridge::Role::Viewer,
                                                       .tenant_role = tenant_role,
                                                       .mfa_enabled = true}}};
        result(test.app.account.set_account_session(session, 0));
        test.app.navigator.show(Page::Home);
        test.app.navigator.show(Page::Settings);
        wait_until([&] { return !test.app.sub_accounts.busy(); });
        test.process_pending_events();
    }
    void provide_hardware(bool h264, bool h265) {
        test.library.answer_always<call::hardware_h264_supported>(h264);
        test.library.answer_always<call::hardware_h265_supported>(h265);
    }
    static std::string sub_account(const std::string& name, const std::string& role,
                                   const std::string& status) {
        return R"({"id":")" + name + R"(","email":")" + name + R"(@example.org","displayName":")" + name +
               R"(","role":"VIEWER","tenantRole":")" + role + R"(","status":")" + status + R"(","depth":1})";
    }
    QString text(const char* name) { return test.find<Label>(name)->text(); }

    HttpServer::Answer created{.status = 201, .body = "{}"};
    std::string items =
        sub_account("Jonas", "OPERATOR", "ACTIVE") + "," + sub_account("Mira", "VIEWER", "DISABLED");
    HttpServer server{[this](const HttpServer::Request& request) -> HttpServer::Answer {
        if (request.method == "POST") return created;
        return {.body = R"({"items":[)" + items + "]}"};
    }};
    TestWindow test;
};

TEST_F(SettingsPageTest, ShowsTheAccountAndItsPermissions) {
    provide_hardware(true, false);
    open();
    EXPECT_EQ(text("account-card-subtitle"), "lena@example.org · Viewer · two-step verification on");
    EXPECT_EQ(text("settings-about-subtitle"), "Quillomar vunknown");
    EXPECT_TRUE(test.shows("sub-account-create"));
    EXPECT_FALSE(test.find("sub-account-1-disable")->isEnabled());
    test.save_screenshots("settings");
    test.window.resize(520, 900);
    test.save_screenshots("settings-narrow");

    test.click("settings-back");
    EXPECT_EQ(test.app.navigator.pages(), std::vector{Page::Home});
    open("VIEWER");
    EXPECT_FALSE(test.shows("sub-account-create"));
}

TEST_F(SettingsPageTest, OffersNoNewPasswordWithoutASignIn) {
    test.app.navigator.show(Page::Connect);
    test.app.navigator.show(Page::Settings);
    EXPECT_EQ(text("account-card-subtitle"), "Not signed in");
    EXPECT_FALSE(test.shows("settings-change-password"));
    test.save_screenshots("settings-signed-out");
}

TEST_F(SettingsPageTest, ClaimsNothingAboutAnAccountWithoutAProfile) {
    open();
    result(test.app.account.set_account_session({.base_url = server.url(), .access_token = "token"}, 0));
    test.process_pending_events();
    EXPECT_EQ(text("account-card-title"), "Account");
    EXPECT_EQ(text("account-card-subtitle"), "Signed in");
}

TEST_F(SettingsPageTest, ShowsTheFirstPasswordOfANewSubAccount) {
    open();
    const QString password = test.find<QLineEdit>("sub-account-password")->text();
    test.type("sub-account-email", "noor@example.org");
    test.click("sub-account-create");
    EXPECT_TRUE(text("sub-accounts-error").startsWith("Enter an email, display name"));
    test.save_screenshots("sub-accounts-error");

    test.type("sub-account-display-name", "Noor");
    test.click("sub-account-create");
    EXPECT_EQ(test.find<QLineEdit>("sub-account-first-password")->text(), password);
    wait_until([&] { return !test.app.sub_accounts.busy(); });
    test.process_pending_events();
    test.save_screenshots("sub-accounts-first-password");
    EXPECT_EQ(test.find<QLineEdit>("sub-account-email")->text(), "");
    EXPECT_NE(test.find<QLineEdit>("sub-account-password")->text(), password);
    test.click("sub-account-first-password-copy");
    EXPECT_EQ(copied_text(), password);
    test.click("sub-account-first-password-done");
    EXPECT_FALSE(test.shows("sub-account-first-password"));
}

TEST_F(SettingsPageTest, AsksAgainAfterAWrongPassword) {
    open("VIEWER");
    test.click("settings-change-password");
    test.type("change-password-current", "wrong");
    test.type("change-password-new", "correct horse battery");
    test.press(Qt::Key_Return);
    EXPECT_TRUE(test.find<MacButton>("dialog-primary")->busy());

    test.library.answer<call::account_change_password>({.error = {{Kind::InvalidCredentials, {}, {}}}});
    test.process_pending_events();
    EXPECT_EQ(text("change-password-error"), "The current password is incorrect");
    test.save_screenshots("change-password");

    test.library.answer<call::account_change_password>({});
    test.click("dialog-primary");
    EXPECT_FALSE(test.shows("dialog"));
    EXPECT_EQ(test.app.navigator.notice()->text.to_string(), "Password changed");
}

TEST_F(SettingsPageTest, OpensTheLogFolder) {
    const Browser browser;
    open("VIEWER");
    test.click("settings-open-log-folder");
    EXPECT_EQ(test.app.navigator.notice()->text.to_string(), "Log file is not ready yet");

    init_app_logger("4.1.36");
    test.click("settings-open-log-folder");
    EXPECT_EQ(test.app.navigator.notice()->text.to_string(), "Log path copied to clipboard");
    EXPECT_EQ(copied_text().toStdString(), log_file_path().string());
    EXPECT_TRUE(wait_until([&] { return !browser.opened().empty(); }));
    EXPECT_EQ(browser.opened(), std::vector{"file://" + log_directory().string()});
}

TEST_F(SettingsPageTest, OffersTheCodecsThatTheHardwareSupports) {
    open("VIEWER");
    EXPECT_EQ(text("video-codec-subtitle"), "Checking hardware decode…");
    provide_hardware(true, false);
    test.process_pending_events();
    EXPECT_EQ(text("video-codec-subtitle"),
              "Automatic will use H.264 on this device, if the remote computer can send it");
    test.click("video-codec");
    EXPECT_TRUE(test.shows("menu-3"));
    EXPECT_FALSE(test.shows("menu-4")) << "H.265";
    test.save_screenshots("settings-codecs");
    test.click("menu-1");
    EXPECT_EQ(test.app.codec_preference.choice(), VideoCodec::H264);
    EXPECT_EQ(test.find<PopoverMenuButton>("video-codec")->text(), "H.264 (hardware)");
}

TEST_F(SettingsPageTest, ListsTheRelays) {
    open("VIEWER");
    EXPECT_EQ(text("relay-nodes-subtitle"), "Loading…");
    test.click("relay-nodes");
    EXPECT_TRUE(test.shows("relay-nodes-loading"));
    const bridge::PopMetadata frankfurt{"eu-central", "", "192.0.2.17:443", "", true};
    test.library.answer<call::pop_selector_list_pops>({frankfurt,
                                                       {"us-east", "", "198.51.100.4:443", "", true},
                                                       {"ap-southeast", "", "203.0.113.80:443", "", false}});
    test.library.answer<call::pop_selector_current_selection>(bridge::SelectedPop{frankfurt, {}, {}, {}});
    test.process_pending_events();
    EXPECT_EQ(text("relay-nodes-subtitle"), "Current: eu-central");
    test.save_screenshots("settings-relays");
    test.click("relay-nodes");
    EXPECT_FALSE(test.shows("relay-nodes-list"));

    test.library.answer_always<call::pop_selector_list_pops>({});
    test.library.answer_always<call::pop_selector_current_selection>({});
    result(test.app.relay_nodes.refresh_relay_nodes());
    test.click("relay-nodes");
    EXPECT_TRUE(test.shows("relay-nodes-none"));
}

TEST_F(SettingsPageTest, ScrollsToTheStartOfALongRelayList) {
    open("VIEWER");
    test.window.resize(1100, 640);
    std::vector<bridge::PopMetadata> relays;
    for (const char region : std::string_view("abcdefghijklmnopqrst"))
        relays.push_back({std::string(1, region), "", "192.0.2.17:443", "", true});
    test.library.answer_always<call::pop_selector_list_pops>(relays);
    test.library.answer_always<call::pop_selector_current_selection>({});
    result(test.app.relay_nodes.refresh_relay_nodes());
    test.process_pending_events();
    const QWidget* const head = test.find("relay-nodes");
    const auto place = [&] { return head->mapTo(&test.window, QPoint()); };
    const QPoint before = place();
    test.click("relay-nodes");
    EXPECT_TRUE(wait_until([&] { return place() != before; }));
    EXPECT_EQ(head->visibleRegion().boundingRect(), head->rect());
}

}  // namespace
}  // namespace quillomar::app::testing
