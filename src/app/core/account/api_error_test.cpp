/*
 * Feeds literal JSON to the parsers of error replies, host scopes and user profiles. Error replies
 * and profiles are handled differently: a damaged error reply still gives an error with a code,
 * while a damaged profile is refused with "invalid_response". Scopes go through parse_api_error(),
 * so the tests also show that an invalid scope is simply absent from the error.
 */
#include "app/core/account/api_error.h"

#include <gtest/gtest.h>

#include "app/core/account/user_profile.h"

namespace quillomar::app {
namespace {

TEST(ApiErrorTest, ParsesErrorResponses) {
    const struct {
        const char* body;
        const char* error;
        const char* message;
        // Expected reason_code. The first three cases show the order: `code` is used if
        // reason_code is missing or null, but not if it is empty.
        std::optional<std::string> reason;
    } cases[] = {
        {R"({"error":"x","code":"y"})", "x", "", "y"},
        {R"({"error":"x","reason_code":"","code":"y"})", "x", "", std::nullopt},
        {R"({"error":"x","reason_code":null,"code":"y","message":"no"})", "x", "no", "y"},
        {R"({"message":"no","code":7})", "http_502", "no", std::nullopt},
        {R"({"error":7,"message":"no"})", "http_502", "", std::nullopt},
        {R"(["x"])", "http_502", "", std::nullopt},
        {"<html>", "http_502", "", std::nullopt},
        {"", "http_502", "", std::nullopt},
    };
    // The status 502 shows up as "http_502" wherever the body has no usable code. With {"error":7}
    // the message is lost as well, unlike in the case where `error` is merely missing.
    for (const auto& one : cases) {
        const AccountApiError error = parse_api_error(one.body, 502);
        EXPECT_EQ(error.error, one.error) << one.body;
        EXPECT_EQ(error.message, one.message) << one.body;
        EXPECT_EQ(error.reason_code, one.reason) << one.body;
        EXPECT_EQ(error.status, 502);
    }
}

TEST(ApiErrorTest, RejectsIncompleteScopes) {
    const auto scope = [](const std::string& text) {
        return parse_api_error(R"({"error":"x","governance_scope":)" + text + "}", 403).scope;
    };
    EXPECT_EQ(scope(R"({"all_hosts":true,"hosts":[]})"), HostAccessScope{.all_hosts = true});
    // " 12 " is trimmed to "12", and the blank label becomes an absent one.
    EXPECT_EQ(scope(R"({"all_hosts":false,"hosts":[{"host_id":"h","display_id":" 12 ","label":" "}]})"),
              (HostAccessScope{.hosts = {{.host_id = "h", .display_id = "12"}}}));
    // These contradict themselves, lack a part or have a wrong type. One blank host_id rejects the
    // whole list, since dropping just that host would change the scope.
    for (const char* broken :
         {R"({"all_hosts":true,"hosts":[{"host_id":"h"}]})", R"({"all_hosts":false,"hosts":[]})",
          R"({"all_hosts":false,"hosts":[{"host_id":"h"},{"host_id":" "}]})", R"({"all_hosts":1,"hosts":[]})",
          R"({"all_hosts":true})", "null", "[]"})
        EXPECT_FALSE(scope(broken)) << broken;
}

// Mixes both spellings within one object, nested under "user", and adds an unknown member that
// must be ignored.
TEST(UserProfileTest, AcceptsCamelCaseAndSnakeCase) {
    const auto profile = parse_user_profile(R"({"user":{
        "userId":"u","email":"a@b","display_name":"Ada","role":"ADMIN","tenantRole":"OWNER","account_number":"7",
        "max_concurrent_remote_sessions":3,"connectRv2Required":true,"mfaEnabled":true,"other":[]}})");
    EXPECT_EQ(profile, (client::bridge::UserProfile{.id = "u",
                                                    .email = "a@b",
                                                    .display_name = "Ada",
                                                    .role = client::bridge::Role::Admin,
                                                    .tenant_role = "OWNER",
                                                    .account_number = "7",
                                                    .max_concurrent_remote_sessions = 3,
                                                    .connect_rv2_required = true,
                                                    .mfa_enabled = true}));
    // A null `id` counts as missing, so `userId` is used, and displayName wins over display_name.
    // Joining "u" and "Ada" checks both at once.
    const auto both =
        parse_user_profile(R"({"id":null,"userId":"u","displayName":"Ada","display_name":"Eve"})");
    EXPECT_EQ(both->id + both->display_name, "uAda");
    // An unknown role must become Viewer instead of making the profile fail.
    EXPECT_EQ(parse_user_profile(R"({"role":"KING","id":null})")->role, client::bridge::Role::Viewer);
    for (const char* broken : {R"({"email":7})", R"({"user":{"depth":"deep"}})", "[]", "<html>"})
        EXPECT_EQ(parse_user_profile(broken).error().error, "invalid_response") << broken;
}

}  // namespace
}  // namespace quillomar::app
