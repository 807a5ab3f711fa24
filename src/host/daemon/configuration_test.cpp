#include "host/daemon/configuration.h"

#include <gtest/gtest.h>

#include "host/trust/testing/account.h"
#include "host/trust/trust_state.h"

namespace quillomar::host {
namespace {

using testing::HostState;

TEST(Configuration, ReadsIntervals) {
    const std::pair<std::optional<std::string>, Duration> cases[] = {
        {std::nullopt, 30s}, {"5000", 10s}, {" 45000 ", 45s},
        {"+45000", 45s},     {"-1", 30s},   {"abc", 30s},
        {"", 30s},           {"+", 30s},    {"18446744073709551616", 30s},
    };
    HostState host;
    for (const auto& [setting, interval] : cases) {
        host.environment.set("QUILLOMAR_HOST_PRESENCE_INTERVAL_MS", setting);
        EXPECT_EQ(presence_interval(), interval) << setting.value_or("unset");
    }
}

TEST(Configuration, ReportsTheFirstMissingTrustSetting) {
    HostState host;
    const auto issue = [] {
        record_config_issue(std::nullopt);
        ::testing::internal::CaptureStderr();
        const bool starts = trust_sync_preflight();
        const std::string log = ::testing::internal::GetCapturedStderr();
        const auto code = config_issue();
        EXPECT_EQ(code.has_value(), log.starts_with("[trust-sync] NOT STARTED: ")) << log;
        return std::string(code.value_or("none")) + (starts ? ", starts" : "");
    };
    const auto set = [&](const char* name, const char* value) { host.environment.set(name, value); };
    for (const char* name : {"QUILLOMAR_BACKEND_API_BASE", "QUILLOMAR_HOST_PRESENCE_ACCOUNT_ID"}) {
        host.environment.unset(name);
    }

    EXPECT_EQ(issue(), "config_missing_backend_api_base");
    set("QUILLOMAR_BACKEND_API_BASE", "https://service.example//");
    EXPECT_EQ(backend_api_base(), "https://service.example");
    EXPECT_EQ(issue(), "config_missing_account_anchor");
    set("QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX", "no key");
    EXPECT_EQ(issue(), "config_invalid_account_anchor");
    set("QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX", testing::KeyHolder(1).hex().c_str());
    EXPECT_EQ(issue(), "config_missing_presence_account_id");
    set("QUILLOMAR_HOST_PRESENCE_ACCOUNT_ID", "presence");
    EXPECT_EQ(issue(), "config_missing_account_id");
    set("QUILLOMAR_HOST_ACCOUNT_ID", "account");
    EXPECT_EQ(issue(), "config_missing_account_number");
    set("QUILLOMAR_HOST_TRUST_BINDING_MODE", "observe");
    EXPECT_EQ(issue(), "config_missing_account_number, starts");

    ::testing::internal::CaptureStderr();
    EXPECT_EQ(trust_account_number(), "account");
    EXPECT_TRUE(
        ::testing::internal::GetCapturedStderr().starts_with("[trust] QUILLOMAR_HOST_ACCOUNT_NUMBER is not"));

    set("QUILLOMAR_HOST_ACCOUNT_NUMBER", "10000001");
    EXPECT_EQ(issue(), "none, starts");
    EXPECT_EQ(trust_account_number(), "10000001");
}

}  // namespace
}  // namespace quillomar::host
