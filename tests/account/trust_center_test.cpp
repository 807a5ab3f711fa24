/*
 * Takes the app's trust center through requesting, approving, losing and recovering a device's
 * permission, with a test account service and a fake client library. The fixture signs a user in
 * and lets the library report the first key. Each test then changes what the service or the
 * library answers and checks the state that the app shows. An operation that needs a proof or a
 * user's decision can't finish by itself, so tests start it, supply the answers in order and only
 * then wait for its result.
 */
#include "app/core/trust/trust_center.h"

#include <gmock/gmock.h>

#include "app/core/account/controller_capability_store.h"
#include "app/core/testing/fake_library.h"
#include "app/core/trust/grant_texts.h"
#include "app_login.h"
#include "base/base64.h"
#include "canonical/testing/account.h"
#include "service_answers.h"

/// Tests how this device gets the account's permission to control others.
namespace quillomar::testing {
namespace {

using app::GrantDecision;
using app::testing::result;
using app::testing::wait_until;
using ::testing::HasSubstr;
using State = app::DeviceGrantState;
using Recovery = app::ControllerKeyRecoveryStatus;
namespace call = app::call;
namespace bridge = app::bridge;

constexpr const char* kAda = "ada@example.com";
constexpr const char* kPassword = "correct horse";
constexpr const char* kGrants = "/api/me/device-grants";

class TrustCenterTest : public ::testing::Test {
 protected:
    TrustCenterTest() {
        app::set_language(app::Language::English);
        service.add_user_with_totp(kAda, kPassword);
        // These two calls are answered every time, so that no test has to deal with them.
        library.answer_always<call::account_save_session>({});
        library.answer_always<call::controller_hardware_status>(
            {.available = true, .reason = "available", .backend = "chip", .detail = ""});
        result(account.set_account_session(log_in(service, account, kAda, kPassword), 0));
        use(first_key);
        result(trust.refresh_trust_center());
    }
    bridge::ControllerKeySummary summary_of(const KeyHolder& key) const {
        bridge::ControllerKeySummary summary;
        summary.account_id = account.profile()->id;
        summary.controller_raw_pubkey_hex = key.hex();
        return summary;
    }
    /// Makes the library use this key.
    void use(const KeyHolder& key) {
        // Replaces the earlier answer, so a test can switch to another key midway.
        library.answer_always<call::trust_local_status>(
            {.status = {{.has_controller_key = true, .controller_key = summary_of(key)}}});
    }
    /// Makes the library sign the next proof with this key.
    void sign(const KeyHolder& key) {
        // Waits for exactly one request beyond those already signed. After one proof, `before` is
        // 1 and the wait ends when the library has recorded two calls.
        const std::size_t before = proofs_;
        ASSERT_TRUE(
            wait_until([&] { return library.calls<call::trust_sign_device_pop>().size() == before + 1; }));
        ++proofs_;
        const auto [account_id, challenge, session] = library.calls<call::trust_sign_device_pop>().back();
        // The signature covers exactly these four lines: a fixed tag, the account, the key in hex
        // and the challenge.
        const std::string message = "ZQ-device-pop-v1\n" + account_id + "\n" + key.hex() + "\n" + challenge;
        library.answer<call::trust_sign_device_pop>(
            {.pop = {{.account_id = account_id,
                      .controller_pubkey_digest = key.hex(),
                      .message = message,
                      .signature = base::to_base64(key.sign(bytes_of(message)))}}});
    }
    void request() {
        // The request is started but not awaited yet, because it can't finish before sign() has
        // answered the library call. Waiting first would block.
        auto requested = trust.request_grant_from_page();
        sign(first_key);
        result(requested);
    }
    void decide(GrantDecision decision, const std::string& code) {
        ASSERT_TRUE(trust.approve_from_page(decision, QString::fromStdString(code)));
        // The approval gives no result to wait for, so its end is read from the state. Loading
        // counts too, as an approval may read the list of grants again.
        ASSERT_TRUE(wait_until([&] { return !trust.state().approving && !trust.state().loading; }));
    }
    std::string question_text() const { return navigator.question()->text.to_string().toStdString(); }
    std::string error() const { return trust.state().action_error ? trust.state().action_error->code : ""; }

    const KeyHolder first_key{1};
    const KeyHolder second_key{2};
    AccountService service;
    app::testing::FakeLibrary library;
    // The objects below take references to those above them, so `trust` comes last and is
    // destroyed first.
    app::AccountSessionManager account{library};
    app::ControllerCapabilityStore hardware{library};
    app::Navigator navigator;
    app::TrustCenter trust{library, account, hardware, navigator};

 private:
    // Proofs that sign() has answered so far. It must match the number of recorded calls before
    // the next request starts.
    std::size_t proofs_ = 0;
};

TEST_F(TrustCenterTest, GetsAGrantThatTheUserApproves) {
    EXPECT_EQ(trust.panel_grant_state(), State::None);
    request();
    EXPECT_EQ(trust.panel_grant_state(), State::Pending) << error();

    // Counted after the first request, so the comparisons below see only what the decisions cause.
    std::size_t calls = service.request_count(kGrants);
    decide(GrantDecision::Approve, "000000");
    EXPECT_EQ(error(), "invalid_totp_code");
    // Six characters but not six digits, which gives another error than a wrong number does.
    decide(GrantDecision::Approve, "1e+003");
    EXPECT_EQ(error(), "totp_invalid") << "the code is wrong";
    EXPECT_EQ(service.request_count(kGrants), calls) << "a wrong code changes nothing";

    // While the service issues no grants, an approval gets no further than Approved. Once issuing
    // is on, the same decision leads to Active.
    service.issue_grants(false);
    // The spaces around the code must not make it invalid.
    decide(GrantDecision::Approve, " " + service.code(kAda) + " ");
    EXPECT_EQ(trust.panel_grant_state(), State::Approved) << error();
    // The refusal leaves it open whether the approval took effect, so the app reads the list again
    // instead of assuming a state. That is the one request more than `calls`.
    service.override_answer("POST *", account::refusal(503, "signer_unavailable"));
    decide(GrantDecision::Approve, service.code(kAda));
    EXPECT_EQ(trust.panel_grant_state(), State::Approved);
    EXPECT_EQ(service.request_count(kGrants), calls + 1) << "the service may have accepted the request";

    service.override_answer("POST *", std::nullopt);
    service.issue_grants(true);
    decide(GrantDecision::Approve, service.code(kAda));
    EXPECT_EQ(trust.state().approval_status, "APPROVED_SIGNER_APPLIED");
    result(trust.refresh_grants());
    EXPECT_EQ(trust.panel_grant_state(), State::Active);
    EXPECT_EQ(trust.home_grant_expiry(), app::GrantExpiry());

    // With 48 hours left, the grant counts as expiring. Before this, the home page had no expiry
    // to show.
    service.change_grants(first_key, "APPLIED", base::utc_now() + 48h);
    result(trust.read_home_grant());
    EXPECT_EQ(trust.home_grant_expiry().kind, app::GrantExpiryKind::Expiring);
}

TEST_F(TrustCenterTest, DoesntSignAnUnexpectedChallenge) {
    service.override_answer(
        "POST */challenge",
        account::success(
            account::Texts{{"challenge_id", "7"}, {"challenge", "pay"}, {"signature_message", "I pay"}}));
    const std::size_t calls = service.request_count(kGrants);
    request();
    EXPECT_EQ(error(), "device_pop_mismatch");
    EXPECT_EQ(service.request_count(kGrants), calls + 1) << "only the list was requested";
}

TEST_F(TrustCenterTest, RequestsNoGrantForAGovernanceKey) {
    service.trust(kAda, {first_key});
    // Can be awaited directly, without sign(), because the app refuses before it asks for a proof.
    result(trust.request_grant_from_page());
    EXPECT_EQ(error(), "device_key_is_governance_controller");
    EXPECT_EQ(trust.panel_grant_state(), State::Governance);
    EXPECT_TRUE(trust.state().scope && trust.state().scope->all_hosts);
}

TEST_F(TrustCenterTest, ReplacesARevokedKey) {
    request();
    service.change_grants(first_key, "REVOKED", base::utc_now());
    // The app learns of the revocation only by reading the list again, and offers the recovery
    // only then.
    result(trust.refresh_grants());
    ASSERT_TRUE(trust.can_recover_revoked_key());

    // Not awaited, because it stops at two questions that the test has to answer: one before the
    // key is replaced and one with the outcome.
    trust.recover_revoked_key();
    ASSERT_TRUE(wait_until([&] { return navigator.question() != nullptr; }));
    EXPECT_FALSE(navigator.question()->dismissible);
    navigator.answer(true);
    // Switched before the new key is delivered, so that later status reads report the second key
    // and not the revoked one.
    use(second_key);
    library.answer<call::trust_regenerate_unusable_controller_key>(
        {.summary = summary_of(second_key), .stale_backup_path = "/home/ada/old.bak"});
    // The recovery requests a grant for the new key by itself, which needs a proof signed with
    // that key.
    sign(second_key);
    ASSERT_TRUE(wait_until([&] { return navigator.question() != nullptr; }));
    EXPECT_EQ(
        question_text(),
        "A new controller key was created and its permission requested; waiting for an account owner or "
        "admin to approve.\n\nThe old record was backed up to: /home/ada/old.bak");
    EXPECT_EQ(trust.panel_grant_state(), State::Pending);
    EXPECT_EQ(trust.state().grant->device_pubkey, second_key.hex());
    // The recovery counts as running until the user has closed this message.
    navigator.answer(true);
    EXPECT_TRUE(wait_until([&] { return !trust.state().recovering; }));
}

TEST_F(TrustCenterTest, KeepsTheKeyWhenItIsNoLongerRevoked) {
    request();
    service.change_grants(first_key, "REVOKED", base::utc_now());
    result(trust.refresh_grants());
    trust.recover_revoked_key();
    ASSERT_TRUE(wait_until([&] { return navigator.question() != nullptr; }));
    // The grant becomes valid while the question is still open. The user's yes then rests on an
    // old state, so the app must check again and leave the key alone.
    service.change_grants(first_key, "APPLIED", base::utc_now() + 48h);
    result(trust.refresh_grants());
    navigator.answer(true);
    ASSERT_TRUE(wait_until([&] { return navigator.question() != nullptr; }));
    EXPECT_THAT(question_text(), HasSubstr("has changed in the meantime"));
    EXPECT_TRUE(library.calls<call::trust_regenerate_unusable_controller_key>().empty());
}

TEST_F(TrustCenterTest, ReplacesAnUnusableKey) {
    const app::LocalizedText failure{QString("The key is broken")};
    // Stays open at its question, so the second call below is refused at once and doesn't disturb
    // it.
    auto declined = trust.recover_controller_key(failure, "BlobCorrupt");
    EXPECT_EQ(navigator.question()->details, "BlobCorrupt");
    EXPECT_FALSE(result(trust.recover_controller_key(failure, ""))) << "only one recovery runs at a time";
    navigator.answer(false);
    EXPECT_FALSE(result(declined));

    auto recovery = trust.recover_controller_key(failure, "");
    navigator.answer(true);
    ASSERT_TRUE(wait_until([&] { return navigator.question() != nullptr; }));
    // The challenge is a POST too, so the grant request fails before any proof is needed and
    // sign() isn't called.
    service.override_answer("POST *", account::refusal(409, "quota_exceeded"));
    navigator.answer(true);
    library.answer<call::trust_regenerate_unusable_controller_key>({.summary = summary_of(second_key)});
    ASSERT_TRUE(wait_until([&] { return navigator.question() != nullptr; }));
    EXPECT_THAT(question_text(), HasSubstr("failed: The account has no device permission left"));
    EXPECT_FALSE(navigator.notice()) << "the result already reports the error";
    navigator.answer(true);
    // The key was replaced but has no grant, which the status tells apart from a recovery that was
    // declined.
    EXPECT_EQ(result(recovery)->status, Recovery::GrantFailed);
}

TEST_F(TrustCenterTest, KeepsNoStateOfThePreviousLogin) {
    request();
    // The refresh never gets an answer, so only the sign-out can end the loading.
    service.override_answer("GET *", HttpServer::Answer{.never = true});
    trust.refresh_grants();
    EXPECT_TRUE(trust.state().loading);
    account.local_sign_out();
    EXPECT_FALSE(trust.state().loading);
    EXPECT_EQ(trust.panel_grant_state(), State::None);

    // Nobody is signed in now, so the refresh reports an error instead of bringing back the old
    // grants.
    result(trust.refresh_trust_center());
    EXPECT_EQ(trust.state().load_error->code, "token_expired");
}

TEST_F(TrustCenterTest, ReportsThatTheServiceIsUnreachable) {
    request();
    // Not a valid HTTP response, so there is no error code from the service to show.
    service.override_answer("GET *", HttpServer::Answer{.raw = "nonsense\r\n\r\n"});
    result(trust.refresh_grants());
    EXPECT_EQ(trust.state().load_error->code, "unexpected");
    EXPECT_FALSE(trust.state().load_error->message.empty());
    EXPECT_EQ(trust.panel_grant_state(), State::Pending) << "the last known state";
    EXPECT_FALSE(trust.can_recover_revoked_key());
}

}  // namespace
}  // namespace quillomar::testing
