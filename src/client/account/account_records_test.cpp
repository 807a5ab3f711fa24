#include <gtest/gtest.h>

#include "client/account/registration_records.h"

namespace quillomar::client {
namespace {

using base::read_json;
using base::write_json;

constexpr std::string_view kProfile = R"("email":"a@b","display_name":"A","role":"VIEWER","mfaEnabled":true)";

std::string profile(std::string_view more) { return "{" + std::string(kProfile) + std::string(more) + "}"; }

TEST(AccountRecords, ProfileIsWrittenWithAllFields) {
    const auto read = read_json<UserProfile>(profile(
        R"(,"userId":"1","tenant_role":null,"depth":-1,"permissions":{"is_platform_staff":true},"x":{})"));
    ASSERT_TRUE(read) << read.error();
    const std::string written = write_json(*read);
    EXPECT_EQ(
        written,
        R"({"id":"1","email":"a@b","displayName":"A","role":"VIEWER","tenantRole":null,"platformRole":null,)"
        R"("permissions":{"isPlatformStaff":true,"canManagePlatform":false,"canManageTenant":false,)"
        R"("canOperateTenant":false,"canViewTenant":false},"parentUserId":null,"tenantRootId":null,)"
        R"("accountNumber":null,"accountPath":null,"depth":-1,"maxSubAccounts":null,)"
        R"("maxRegisteredDevices":null,"maxConcurrentRemoteSessions":null,)"
        R"("maxConcurrentForwardSessions":null,"connectRv2Required":null,"mfaEnabled":true})");
    EXPECT_EQ(read_json<UserProfile>(written), *read);

    for (const char* wrong : {"", R"(,"id":"1","user_id":"1")", R"(,"id":"1","permissions":null)",
                              R"(,"id":"1","tenantRole":"owner")", R"(,"id":"1","depth":3.0)"}) {
        EXPECT_FALSE(read_json<UserProfile>(profile(wrong))) << wrong;
    }
}

TEST(AccountRecords, LoginReplyIsASessionOrAChallenge) {
    const auto form = [](std::string_view text) {
        auto reply = read_json<LoginResponse>(text);
        return reply ? std::to_string(reply->form.index()) : reply.error();
    };
    const std::string neither = "data did not match any variant of untagged enum LoginResponse";
    EXPECT_EQ(form(R"({"access_token":"a","refresh_token":"r","state":"unbound","token_type":""})"), "0");
    EXPECT_EQ(form(R"({"access_token":"a","state":"unbound","token_type":""})"), "1");
    EXPECT_EQ(form(R"({"access_token":"a","state":"unbound","token_type":"","allowed":null})"), neither);
    EXPECT_EQ(form(R"({"access_token":"a","state":"PENDING-2FA","token_type":""})"), neither);
    EXPECT_EQ(read_json<CurrentUserResponse>(R"({"user":null})").error(),
              "data did not match any variant of untagged enum CurrentUserResponse");
    EXPECT_EQ(read_json<CurrentUserResponse>(R"({"user":)" + profile(R"(,"id":"1")") + "}")->form.index(),
              1u);
}

TEST(AccountRecords, RequestsHaveTheFieldsTheServiceExpects) {
    EXPECT_EQ(write_json(LoginRequest{"a", "b", std::nullopt, true, "4", "macos"}),
              R"({"email":"a","password":"b","rememberMe":true,"clientVersion":"4","os":"macos"})");
    EXPECT_EQ(write_json(LogoutRequest{}), R"({"refresh_token":null})");
    EXPECT_EQ(write_json(RegisterDeviceRequest{"1", "h", "o", std::nullopt, "4", 1, "k", "n", "t", "s"}),
              R"({"palvenorId":"1","hostname":"h","os":"o","clientVersion":"4","protocolVersion":1,)"
              R"("publicKey":"k","nonce":"n","signedAt":"t","signature":"s"})");
    EXPECT_EQ(write_json(RegisterHostRequest{"i", "k", "l", false, "c", "s"}),
              R"({"host_id":"i","host_pubkey":"k","device_label":"l","online":false,"challenge_id":"c",)"
              R"("signature":"s"})");
    ApproveControllerRequest approval{ControllerAclScope::AllHosts, std::nullopt, "123456"};
    EXPECT_EQ(write_json(approval), R"({"acl_scope":"ALL_HOSTS","totp_code":"123456"})");
    approval.acl_host_ids.emplace();
    EXPECT_EQ(write_json(approval), R"({"acl_scope":"ALL_HOSTS","acl_host_ids":[],"totp_code":"123456"})");
}

TEST(AccountRecords, OneInvalidDeviceInvalidatesTheList) {
    const auto list = [](std::string_view item) {
        return read_json<DeviceListResponse>(R"({"items":[)" + std::string(item) + "]}");
    };
    const auto good = list(
        R"({"id":"1","palvenor_id":"p","hostname":"h","os":"o","status":"APPROVED","owner":null,"canConnect":true,)"
        R"("lastSeenAt":"2025-03-01T12:00:00+02:00"})");
    ASSERT_TRUE(good) << good.error();
    EXPECT_EQ(good->items[0].status, DeviceStatus::Active);
    EXPECT_EQ(base::to_rfc3339(*good->items[0].last_seen_at), "2025-03-01T10:00:00+00:00");
    EXPECT_FALSE(good->items[0].host_online);

    EXPECT_EQ(list(R"({"id":"1","palvenorId":"p","hostname":"h"})").error(),
              "missing field `os` at line 1 column 52");
    EXPECT_EQ(
        list(R"({"status":"active"})").error(),
        "unknown variant `active`, expected one of `PENDING`, `ACTIVE`, `APPROVED`, `DISABLED` at line 1 "
        "column 28");
    EXPECT_EQ(list(R"({"owner":{}})").error(), "missing field `id` at line 1 column 21");
    EXPECT_EQ(list(R"({"canConnect":null})").error(),
              "invalid type: null, expected a boolean at line 1 column 28");
}

}  // namespace
}  // namespace quillomar::client
