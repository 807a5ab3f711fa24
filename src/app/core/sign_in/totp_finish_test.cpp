#include "app/core/sign_in/totp_finish.h"

#include <gtest/gtest.h>

namespace quillomar::app {
namespace {

using Kind = TotpFinishError::Kind;

TEST(TotpFinishTest, ClassifiesErrorReplies) {
    const struct {
        std::uint16_t status;
        const char* body;
        TotpFinishError error;
    } cases[] = {
        {400, R"({"error":"totp_needs_rebind"})", {Kind::NeedsRebind, "totp_needs_rebind"}},
        {401, "", {Kind::TokenExpired, "http_401"}},
        {426, "{}", {Kind::ClientVersionUnsupported, "http_426"}},
        {418, R"({"error":5})", {Kind::Rejected, "http_418"}},
        {503, "<html>", {Kind::InvalidServerResponse, "http_503"}},
        {200, "<html>", {Kind::InvalidServerResponse, "finish_not_json"}},
        {200, "[]", {Kind::InvalidServerResponse, "finish_not_object"}},
        {200, R"({"refresh_token":"r"})", {Kind::InvalidServerResponse, "finish_no_access_token"}},
        {200, R"({"access_token":"a"})", {Kind::InvalidServerResponse, "finish_no_refresh_token"}},
        {200,
         R"({"access_token":"a","state":"passkey-setup-required","token_type":"x"})",
         {Kind::InvalidServerResponse, "finish_setup_state_mismatch"}},
    };
    for (const auto& [status, body, error] : cases) {
        const auto result = read_totp_finish(base::HttpReply{.status = status, .body = body});
        ASSERT_FALSE(result) << body;
        EXPECT_EQ(result.error().kind, error.kind) << body;
        EXPECT_EQ(result.error().detail, error.detail) << body;
    }
}

TEST(TotpFinishTest, ReturnsASessionOrRequiresAPasskey) {
    const auto session = read_totp_finish(
        base::HttpReply{.status = 200, .body = R"({"access_token":"a","refresh_token":"r"})"});
    EXPECT_EQ(std::get<client::bridge::AccountSession>(session.value()).refresh_token, "r");
    const auto setup = read_totp_finish(base::HttpReply{
        .status = 200,
        .body = R"({"access_token":"s","state":"passkey-setup-required","token_type":"passkey_setup"})"});
    EXPECT_EQ(std::get<PasskeySetupRequired>(setup.value()).setup_token, "s");
}

}  // namespace
}  // namespace quillomar::app
