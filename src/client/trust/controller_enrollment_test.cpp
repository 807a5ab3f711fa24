#include "client/trust/controller_enrollment.h"

#include <gtest/gtest.h>

#include "base/testing/http_server.h"
#include "client/keys/signing_sessions.h"
#include "client/testing/key_store.h"
#include "client/trust/controller_keys.h"
#include "client/trust/trust_state.h"

namespace quillomar::client {
namespace {

using testing::HttpServer;

/// An account service that accepts all requests of controllers. Tests can change its answers.
struct EnrollmentCalls : ::testing::Test {
    EnrollmentCalls() {
        home.environment().unset("QUILLOMAR_TRUST_STATE_DIR");
        key = trust_generate_controller_key("account-1", "laptop").value();
        account = signed_in("account-1");
    }

    HttpServer::Answer answer(const HttpServer::Request& request) {
        if (request.target.ends_with("/challenge")) {
            return {.body = R"({"challenge_id":"c","challenge":"text"})"};
        }
        if (request.target.ends_with("/approve")) {
            return {.body = R"({"request_id":"r","status":"APPROVED_PENDING_APPLY"})"};
        }
        const std::string about_key = R"("controller_pubkey":")" + key.controller_raw_pubkey_hex + "\"";
        const std::string times = R"("created_at":"2026-01-01T00:00:00Z","expires_at":")" + expires_at + "\"";
        if (request.method == "POST") {
            return {.body =
                        R"({"request_id":"r","status":")" + status + "\"," + about_key + "," + times + "}"};
        }
        return {.body = R"({"items":[{"request_id":"other","status":"REJECTED",)" + about_key + "," + times +
                        R"(},{"request_id":"r","status":"APPLIED","approved_by":"me",)" + about_key + "," +
                        times + "}]}"};
    }
    AccountSession signed_in(const std::string& id) {
        UserProfile profile;
        profile.id = id;
        return {service.url(), "access", "refresh", profile};
    }
    static std::int64_t key_session() {
        return static_cast<std::int64_t>(SigningSessions::instance().ticket());
    }
    auto enroll() { return enroll_controller_key(account, "laptop", key_session()); }
    std::size_t requests() { return service.requests().size(); }

    testing::HomeWithKeyStore home;
    ControllerKeySummary key;
    std::string status = "PENDING";
    std::string expires_at = "2999-01-01T00:00:00Z";
    HttpServer service{[this](const auto& request) { return answer(request); }};
    AccountSession account;
};

TEST_F(EnrollmentCalls, EnrolmentIsRequestedOnceAndTracked) {
    const auto asked = enroll();
    ASSERT_TRUE(asked) << asked.error().message;
    EXPECT_FALSE(asked->was_made_before);
    EXPECT_EQ(asked->marker.created_at, "2026-01-01T00:00:00+00:00");
    EXPECT_EQ(asked->marker.expires_at_ms, 32'472'144'000'000);
    EXPECT_EQ(requests(), 2u);
    EXPECT_TRUE(enroll()->was_made_before);
    EXPECT_EQ(requests(), 2u);

    EXPECT_EQ(approve_controller(account, "r", "ALL_HOSTS", {"h"}, "123456"), "APPROVED_PENDING_APPLY");
    EXPECT_EQ(service.requests().back().body, R"({"acl_scope":"ALL_HOSTS","totp_code":"123456"})");
    EXPECT_EQ(trust_state()->enrollment->status, "APPROVED");
    EXPECT_EQ(approve_controller(account, "../r", "SELECTED", {}, "1"), "APPROVED_PENDING_APPLY");
    EXPECT_EQ(service.requests().back().target, "/api/me/controller-requests/..%2Fr/approve");

    const auto refreshed = refresh_enrollment(account);
    ASSERT_TRUE(refreshed) << refreshed.error().message;
    EXPECT_EQ(refreshed->status, "APPLIED");
    EXPECT_EQ(trust_state()->enrollment, *refreshed);
}

TEST_F(EnrollmentCalls, ExpiredEnrolmentIsRequestedAgain) {
    expires_at = "2026-01-01T00:00:01Z";
    ASSERT_TRUE(enroll());
    EXPECT_FALSE(enroll()->was_made_before);
    EXPECT_EQ(requests(), 4u);
}

TEST_F(EnrollmentCalls, MismatchedReplyStoresNoMarker) {
    status = "APPROVED";
    EXPECT_EQ(enroll().error().code, "enrollment_response_mismatch");
    EXPECT_FALSE(trust_state()->enrollment);
    EXPECT_EQ(refresh_enrollment(account).error().code, "no_enrollment_marker");
    EXPECT_TRUE(request_host_access(account, "laptop", key_session()));
    EXPECT_FALSE(trust_state()->enrollment);
}

TEST_F(EnrollmentCalls, RequireTheAccountsKeyAndASession) {
    const std::int64_t old = key_session();
    SigningSessions::instance().forget_unlocked_keys();
    EXPECT_EQ(enroll_controller_key(account, {}, old).error().code, "auth_canceled");
    EXPECT_EQ(approve_controller(account, "r", "all_hosts", {}, "").error().code, "invalid_acl_scope");

    account = signed_in("account-2");
    EXPECT_EQ(enroll().error().code, "account_mismatch");
    account.user.reset();
    EXPECT_EQ(enroll().error().code, "token_expired");
    EXPECT_EQ(requests(), 0u);
}

}  // namespace
}  // namespace quillomar::client
