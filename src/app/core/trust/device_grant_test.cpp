#include "app/core/trust/device_grant.h"

#include <gtest/gtest.h>

#include "app/core/common/localized_text.h"
#include "app/core/trust/device_grants.h"
#include "base/clock.h"

namespace quillomar::app {
namespace {

using State = DeviceGrantState;

const std::string kKey(64, 'a');
const base::UtcTime kNow = *base::parse_rfc3339("2027-01-01T08:00:00Z");

DeviceGrant grant(const std::string& status, std::optional<base::UtcTime> not_after = {},
                  base::UtcTime created_at = kNow) {
    return {.request_id = status,
            .device_pubkey = kKey,
            .status = status,
            .created_at = created_at,
            .not_after = not_after};
}
std::string best(const std::vector<DeviceGrant>& grants, const std::string& key = kKey) {
    const auto found = best_device_grant(grants, key, kNow);
    return found ? found->request_id : "none";
}

TEST(DeviceGrantTest, ActiveOrPendingGrantIsPreferred) {
    EXPECT_EQ(best({grant("REJECTED"), grant("PENDING", {}, kNow - 1h)}), "PENDING");
    EXPECT_EQ(best({grant("PENDING"), grant("APPROVED"), grant("APPLIED", kNow + 1h)}), "APPLIED");
    EXPECT_EQ(best({grant("APPLIED", kNow - 1h, kNow - 3h), grant("REVOKED", {}, kNow - 2h)}), "REVOKED");
    EXPECT_EQ(best({grant("PENDING")}, " " + std::string(64, 'A') + "\n"), "PENDING");
    EXPECT_EQ(best({grant("PENDING")}, std::string(64, 'b')), "none");
    EXPECT_EQ(best({DeviceGrant{.status = "PENDING"}}, ""), "none");

    EXPECT_EQ(grant_state_of(grant("applied "), kNow), State::Active);
    EXPECT_EQ(grant_state_of(grant("APPLIED", kNow), kNow), State::Expired);
    EXPECT_EQ(grant_state_of(grant("SUSPENDED"), kNow), State::Unknown);
    EXPECT_FALSE(is_active_now(grant("APPLIED"), kNow)) << "the expiry time is missing";
}

TEST(DeviceGrantTest, WarnsOneWeekBeforeItExpires) {
    const auto kind = [](const DeviceGrant& grant) { return grant_expiry_of(grant, kNow).kind; };
    EXPECT_EQ(kind(grant("APPLIED", kNow + 7 * 24h)), GrantExpiryKind::Expiring);
    EXPECT_EQ(kind(grant("APPLIED", kNow + 7 * 24h + 1s)), GrantExpiryKind::None);
    EXPECT_EQ(kind(grant("APPLIED", kNow)), GrantExpiryKind::Lapsed);
    EXPECT_EQ(kind(grant("REVOKED", kNow - 1h)), GrantExpiryKind::None);
    EXPECT_EQ(grant_expiry_of(std::nullopt, kNow), GrantExpiry());
}

TEST(DeviceGrantTest, AcceptsAllSpellingsOfTheFields) {
    const auto list = read_device_grants(R"({"items": [
        {"request_id": "r1", "id": "7", "device_pubkey": "AB", "status": "APPLIED", "approved_at": "soon",
         "not_after_ms": 1798790400000, "grant_result_code": null},
        {"requestId": "r2", "devicePubkey": "cd", "notAfter": "2027-01-01T10:00:00+02:00", "grantSeq": 3}],
        "publisher_configured": "yes", "device_governance_scope": {"all_hosts": true, "hosts": []},
        "governance_controller_pubkeys": [")" +
                                         std::string(64, 'A') + "\"]}");
    ASSERT_TRUE(list) << list.error().text();
    const DeviceGrant first{
        .request_id = "r1", .device_pubkey = "ab", .status = "APPLIED", .not_after = kNow};
    const DeviceGrant second{.request_id = "r2", .device_pubkey = "cd", .grant_seq = 3, .not_after = kNow};
    EXPECT_EQ(list->items, (std::vector{first, second}));
    EXPECT_EQ(list->publisher_configured, std::nullopt);
    EXPECT_TRUE(list->scope && list->scope->all_hosts);
    EXPECT_EQ(is_governance_controller_key(*list, kKey), true);
    EXPECT_EQ(is_governance_controller_key(*list, ""), false);
    EXPECT_EQ(is_governance_controller_key(DeviceGrantList(), kKey), std::nullopt);
}

TEST(DeviceGrantTest, RejectsMalformedLists) {
    for (const std::string body :
         {"[]", R"({"items": {}})", R"({"items": [7]})", R"({"items": [{"status": 7}]})",
          R"({"items": [{"not_after_ms": 8640000000000001}]})",
          R"({"governance_controller_pubkeys": ["ab"]})", R"({"governance_controller_pubkeys": "ab"})"}) {
        const auto list = read_device_grants(body);
        ASSERT_FALSE(list) << body;
        EXPECT_EQ(list.error().error, "invalid_response");
    }
}

TEST(DeviceGrantTest, HasAReadableDeviceLabel) {
    set_language(Language::English);
    const auto label = [](const char* host) { return grant_device_label("ABCDEF0123", QString(host)); };
    EXPECT_EQ(label("lena's  MacBook.LOCAL"), "lena's MacBook");
    EXPECT_EQ(label("localhost"), "Linux device · abcdef01");
    EXPECT_EQ(grant_device_label("", QString()), "Linux device");
    EXPECT_EQ(label(std::string(70, 'x').c_str()).size(), 64u);
}

}  // namespace
}  // namespace quillomar::app
