#include <QApplication>

#include "app/ui/controls/text_field.h"
#include "app/ui/testing/test_window.h"
#include "app/ui/trust/trust_widgets.h"
#include "base/testing/http_server.h"

namespace quillomar::app::testing {
namespace {

using quillomar::testing::HttpServer;
using namespace std::chrono_literals;

const std::string kKey(64, 'a');
const bridge::ControllerKeySummary kSummary{
    .account_id = "ada",
    .controller_key_id = "ctl-3f9a51c07be24d18a6c2",
    .canonical_controller_pubkey = "",
    .controller_raw_pubkey_hex = kKey,
    .controller_pubkey_digest = "5b1e97c04fd2a86317c9e0b54fa82d6e90317bc58ad4f26e1c07b93fa5d8e642",
    .key_storage_backend = "macos_secure_enclave_sealed",
    .created_at_ms = 0,
    .non_exportable_private_key_ref = ""};

/// The Trust Center of a signed-in user. The account service returns the grants that the test specifies.
class TrustCenterPageTest : public ::testing::Test {
 protected:
    void open(const std::string& grant = "", bool hardware = true) {
        if (!grant.empty()) items = grant;
        test.library.answer_always<call::account_save_session>({});
        const bridge::ControllerHardwareStatus usable{
            .available = true, .reason = "available", .backend = "secure_enclave", .detail = ""};
        const bridge::ControllerHardwareStatus missing{
            .available = false, .reason = "no_hardware_backend", .backend = "", .detail = ""};
        test.library.answer_always<call::controller_hardware_status>(hardware ? usable : missing);
        const bridge::AccountSession session{.base_url = server.url(),
                                             .access_token = "token",
                                             .user = {{.id = "ada",
                                                       .email = "ada@example.com",
                                                       .display_name = "Ada",
                                                       .tenant_role = "OWNER",
                                                       .mfa_enabled = true}}};
        result(test.app.account.set_account_session(session, result(test.app.account.begin_sign_in())));
        test.app.navigator.show(Page::Home);
        test.app.navigator.show(Page::TrustCenter);
        test.process_pending_events();
    }
    void provide_key(const std::string& account = kSummary.account_id) {
        bridge::ControllerKeySummary key = kSummary;
        key.account_id = account;
        test.library.answer_always<call::trust_local_status>(
            {.status = {{.has_controller_key = true, .controller_key = key}}});
        ASSERT_TRUE(wait_until([&] { return test.app.trust_center.state().loaded; }));
        test.process_pending_events();
    }
    static std::string grant(const std::string& status, const std::string& more = "") {
        return R"({"request_id":"r 1","device_label":"lena-workstation","created_at":"2026-12-30T08:15:00Z",)"
               R"("expires_at":"2027-01-02T08:15:00Z","status":")" +
               status + "\",\"device_pubkey\":\"" + kKey + "\"" + more + "}";
    }
    QString text(const char* name) { return test.find<Label>(name)->text(); }

    std::atomic<int> status = 200;
    int decision_status = 200;
    std::string items;
    std::string decision = R"({"status":"APPROVED_SIGNER_APPLIED"})";
    HttpServer server{[this](const HttpServer::Request& request) -> HttpServer::Answer {
        if (request.method == "POST") return {.status = decision_status, .body = decision};
        return {.status = status, .body = R"({"publisher_configured":true,"items":[)" + items + "]}"};
    }};
    TestWindow test;
};

TEST_F(TrustCenterPageTest, GeneratesAKey) {
    open();
    EXPECT_FALSE(test.find("trust-generate-key")->isEnabled()) << "a key may exist already";
    test.library.answer_always<call::trust_local_status>({.status = bridge::TrustLocalStatus()});
    test.process_pending_events();
    test.save_screenshots("trust-no-key");
    test.click("trust-generate-key");
    test.library.answer<call::trust_generate_controller_key>(
        {.error = {{"backend_unavailable", "the key store is locked", {}}}});
    test.process_pending_events();
    EXPECT_EQ(text("trust-generate-error-message"), "the key store is locked");
    test.save_screenshots("trust-key-failed");
    test.click("trust-generate-error-message-copy");
    EXPECT_EQ(copied_text(), "the key store is locked");

    test.click("trust-generate-key");
    test.library.answer<call::trust_generate_controller_key>({.summary = kSummary});
    EXPECT_EQ(text("trust-key-id"), "ctl-3f9a51c07be24d18a6c2");
    EXPECT_EQ(text("trust-key-badge"), "Sealed in software");
    test.click("trust-key-fingerprint-copy");
    EXPECT_EQ(copied_text().toStdString(), kSummary.controller_pubkey_digest);
    EXPECT_TRUE(test.find("trust-grant-request")->isEnabled());
    test.save_screenshots("trust-no-grant");
}

TEST_F(TrustCenterPageTest, OffersToReplaceADamagedKey) {
    open();
    test.library.answer_always<call::trust_local_status>(
        {.error = {{"invalid_bundle", "malformed trust state line", {}}}});
    test.process_pending_events();
    test.click("trust-generate-key");
    test.click("question-details");
    test.click("details-copy");
    EXPECT_EQ(copied_text(), "invalid_bundle: malformed trust state line");
    test.press(Qt::Key_Escape);
    test.click("dialog-primary");
    test.click("dialog-primary");
    test.library.answer<call::trust_regenerate_unusable_controller_key>({.summary = kSummary});
}

TEST_F(TrustCenterPageTest, ApprovesWithTheCode) {
    open(grant("PENDING"));
    provide_key();
    test.save_screenshots("trust-pending");
    test.type("trust-approval-code", "12345");
    test.click("trust-approve");
    EXPECT_EQ(server.requests().back().method, "GET") << "an incomplete code isn't sent";
    const auto* const code = test.find<MacTextField>("trust-approval-code");
    EXPECT_EQ(code->error().to_string(), "Enter the six digits");
    test.save_screenshots("trust-short-code");
    test.type("trust-approval-code", "123 456");
    test.click("trust-approve");
    ASSERT_TRUE(wait_until([&] { return !test.app.trust_center.state().approving; }));
    EXPECT_TRUE(code->error().empty());
    EXPECT_EQ(server.requests().back().target, "/api/me/device-grants/r%201/approve");
    EXPECT_EQ(server.requests().back().body, R"({"totp_code":"123456"})");
    EXPECT_EQ(text("trust-grant-state"), "Authorized");
    EXPECT_FALSE(test.shows("trust-approve"));
    test.save_screenshots("trust-approved");

    items = grant("REVOKED");
    test.click("trust-grant-refresh");
    ASSERT_TRUE(wait_until([&] { return text("trust-grant-state") == "Revoked"; }));
    EXPECT_FALSE(test.shows("trust-approval-status")) << "the old message said that the permission is active";
}

TEST_F(TrustCenterPageTest, AsksAgainAfterAWrongCode) {
    decision_status = 401;
    decision = R"({"error":"invalid_totp_code"})";
    open(grant("PENDING"));
    provide_key();
    test.window.resize(1100, 640);
    test.type("trust-approval-code", "123456");
    test.press(Qt::Key_Return);
    EXPECT_TRUE(wait_until([&] {
        const auto* const error = test.find<Label>("trust-action-error");
        return error->visibleRegion().boundingRect() == error->rect();
    }));
    EXPECT_TRUE(test.find("trust-approval-code")->hasFocus());
}

TEST_F(TrustCenterPageTest, ShowsARevokedGrantAndALoadError) {
    open(grant("REVOKED"));
    provide_key();
    test.save_screenshots("trust-revoked");
    EXPECT_TRUE(test.shows("trust-grant-new-key"));
    EXPECT_FALSE(test.shows("trust-grant-request"));

    status = 503;
    test.click("trust-grant-refresh");
    ASSERT_TRUE(wait_until([&] { return !test.app.trust_center.state().loading; }));
    EXPECT_EQ(
        text("trust-load-error"),
        "The state of the permission could not be read. The signing service is not available right now. "
        "Try again later.");
    EXPECT_FALSE(test.shows("trust-grant-new-key")) << "the permission may no longer be revoked";
    test.window.resize(400, 900);
    test.save_screenshots("trust-narrow");
}

TEST_F(TrustCenterPageTest, ClaimsNothingAboutAPermissionThatCouldNotBeRead) {
    status = 503;
    open();
    test.library.answer_always<call::trust_local_status>(
        {.status = {{.has_controller_key = true, .controller_key = kSummary}}});
    test.find("trust-load-error");
    EXPECT_FALSE(test.shows("trust-grant-state"));
    EXPECT_EQ(text("trust-grant-description"), "");
}

TEST_F(TrustCenterPageTest, OffersToReplaceTheKeyOfAnotherAccount) {
    open();
    provide_key("bob");
    test.save_screenshots("trust-another-account");
    EXPECT_FALSE(test.shows("trust-grant-request"));
    test.click("trust-grant-new-key");
    test.save_screenshots("trust-new-key");
}

TEST_F(TrustCenterPageTest, ShowsEachStateOfAGrant) {
    open();
    provide_key();
    for (const char* const state : {"APPROVED", "REJECTED", "EXPIRED", "SUSPENDED"}) {
        items = grant(state);
        test.click("trust-grant-refresh");
        ASSERT_TRUE(wait_until([&] {
            const auto& trust = test.app.trust_center.state();
            return !trust.loading && trust.grant && trust.grant->status == state;
        }));
        test.save_screenshots("trust-" + QString(state).toLower());
    }
}

TEST_F(TrustCenterPageTest, OffersNoKeyWithoutHardware) {
    open("", false);
    test.library.answer_always<call::trust_local_status>({.status = bridge::TrustLocalStatus()});
    EXPECT_TRUE(test.shows("trust-hardware-warning"));
    EXPECT_FALSE(test.shows("trust-generate-key"));
    test.save_screenshots("trust-no-hardware");
    test.click("trust-back");
    EXPECT_EQ(test.app.navigator.pages(), std::vector{Page::Home});
}

TEST_F(TrustCenterPageTest, OffersANewKeyAfterAFailedConnection) {
    open();
    test.app.trust_center.recover_controller_key(
        LocalizedText(
            "This device's controller key cannot be used here (this often happens when the app's data was "
            "copied from another computer). Regenerate this device's controller key and request "
            "authorization."),
        "crypto/controller_key_unusable: controller custody sign failed: DecryptAuthFailed in "
        "/home/ada/Library/Application Support/Quillomar/trust-state-v1.json");
    test.process_pending_events();
    test.save_screenshots("trust-key-unusable");
    test.click("question-details");
    test.save_screenshots("trust-details");
    test.click("details-copy");
    EXPECT_TRUE(copied_text().startsWith("crypto/"));
    test.press(Qt::Key_Escape);
    test.click("dialog-primary");
    test.save_screenshots("trust-regenerate");
    test.press(Qt::Key_Escape);

    test.app.navigator.ask({.details = "session/link_lost: nothing for 15 s"});
    EXPECT_TRUE(test.shows("connect-failure-technical"));
    test.press(Qt::Key_Escape);
    EXPECT_EQ(test.app.navigator.question(), nullptr);
}

}  // namespace
}  // namespace quillomar::app::testing
