#include "app/core/trust/grant_texts.h"

#include <gtest/gtest.h>

#include "base/clock.h"

namespace quillomar::app {
namespace {

using State = DeviceGrantState;

const base::UtcTime kNow = *base::parse_rfc3339("2027-01-01T08:00:00Z");

std::string shown(const GrantActionError& error) { return grant_error_text(error).to_string().toStdString(); }

TEST(GrantTextsTest, DescribeErrors) {
    set_language(Language::English);
    EXPECT_EQ(shown({.code = "signer_unavailable"}),
              "The signing service is not available right now. Try again later.");
    EXPECT_EQ(shown({.code = "http_503", .message = "busy"}),
              "The signing service is not available right now. Try again later (reason: busy).");
    EXPECT_EQ(shown({.code = "signing_rejected", .message = "m", .reason = "r"}),
              "The signing service rejected this issuance (r).");
    EXPECT_EQ(shown({.code = "signing_rejected", .reason = "delivery_rejected"}),
              "The signing service rejected this issuance. Refresh and try again, or contact your "
              "administrator.");
    EXPECT_EQ(shown({.code = "busy", .reason = "missing_configuration"}),
              shown({.code = "missing_configuration"}));
    for (const char* const code : {"server_error", "http_500"})
        EXPECT_EQ(shown({.code = code}), "The account service couldn't do that. Please try again later.");
    EXPECT_EQ(shown({.code = "odd", .message = "100%1", .reason = "r"}), "That did not work: 100%1 (r)");

    set_language(Language::SimplifiedChinese);
    EXPECT_EQ(shown({.code = "signer_unavailable"}), "签发服务暂不可用，请稍后重试。");
    EXPECT_EQ(shown({.code = "http_503", .message = "busy"}), "签发服务暂不可用，请稍后重试（原因：busy）。");
    EXPECT_EQ(shown({.code = "signing_rejected"}), "密钥机拒绝了本次签发。");
    EXPECT_EQ(shown({.code = "odd", .reason = "r"}), "操作失败：odd（r）");
    set_language(Language::English);
}

TEST(GrantTextsTest, DescribeTheStateOfAGrant) {
    const DeviceGrant grant{.status = "APPLIED", .not_after = kNow + 24h};
    const auto view = [&](State state, const std::optional<HostAccessScope>& scope = {}) {
        return grant_status_view(state, grant, scope, false, kNow);
    };
    set_language(Language::English);
    EXPECT_EQ(view(State::Active).pill.to_string(), "Expiring soon");
    EXPECT_TRUE(
        view(State::Active).description.to_string().contains(format_local_date_time_minutes(kNow + 24h)));

    const HostAccessScope two{.hosts = {{.host_id = "1", .display_id = "22", .label = "Studio"},
                                        {.host_id = "3", .display_id = "44"}}};
    EXPECT_TRUE(view(State::Governance, two).description.to_string().contains("only control: Studio, 44. "));
    EXPECT_EQ(view(State::Governance, HostAccessScope{.all_hosts = true}).tone, Tone::Positive);
    set_language(Language::TraditionalChinese);
    EXPECT_TRUE(view(State::Governance, two).description.to_string().contains("只能控制：Studio、44。"));
    set_language(Language::English);
}

}  // namespace
}  // namespace quillomar::app
