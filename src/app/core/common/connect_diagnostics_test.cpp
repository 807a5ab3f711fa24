#include "app/core/common/connect_diagnostics.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "app/core/connect/host_version.h"

namespace quillomar::app::testing {
namespace {

std::string verdict(int time, const std::string& host, const std::string& reported,
                    const std::string& decision) {
    return fmt::format(
        R"({{"timestamp_us":{},"step":"[09]","event":"host_version_verdict","fields":[)"
        R"({{"name":"host_id","value":"{}"}},{{"name":"reported","value":"{}"}},{{"name":"round","value":7}},)"
        R"({{"name":"required","value":"4.2.0"}},{{"name":"decision","value":"{}"}}]}})",
        time, host, reported, decision);
}

TEST(ConnectDiagnostics, FormatsTheTraceOfAnAttempt) {
    const std::string list =
        R"([{"timestamp_us":1,"step":"[00]","event":"old"},{"step":"[00]"},7,)"
        R"({"timestamp_us":5,"step":"[01]","event":"dial"},{"timestamp_us":6,"event":"end"}])";
    EXPECT_EQ(connect_trace(list, 5), "[01]dial > end");
    EXPECT_EQ(connect_trace(list, 7), "none");
    EXPECT_EQ(connect_trace("{}", 0), "unavailable");
    EXPECT_EQ(connect_trace("", 0), "unavailable");

    std::string many = "[";
    for (int i = 0; i < 42; ++i)
        many += fmt::format(R"({}{{"timestamp_us":1,"event":"{}"}})", i ? "," : "", i);
    const std::string trace = connect_trace(many + "]", 0);
    EXPECT_TRUE(trace.starts_with("…(2 earlier) > 2 > 3 > ")) << trace;
    EXPECT_TRUE(trace.ends_with(" > 41")) << trace;
}

TEST(ConnectDiagnostics, ReadsTheVerdictOnTheHostsVersion) {
    const std::string list = "[" + verdict(9, "Ab", "4.1.0", "warn") + "," +
                             verdict(8, "ab", "4.0.0", "refuse") + "," + verdict(9, "cd", "", "refuse") +
                             "," + verdict(9, "ef", "5.0.0", "accept") + "]";
    EXPECT_EQ(parse_host_version_verdict(list, "aB", 0), (HostVersionVerdict{"4.1.0", "4.2.0", false}));
    EXPECT_EQ(parse_host_version_verdict(list, "aB", 10), std::nullopt);
    EXPECT_EQ(parse_host_version_verdict(list, "ef", 0), std::nullopt);

    set_language(Language::English);
    const auto text = [&](const char* host) {
        return host_version_too_old_text(parse_host_version_verdict(list, host, 0)).to_string().toStdString();
    };
    EXPECT_EQ(text("ab"), "The remote host's Quillomar is too old (4.1.0). Upgrade it to 4.2.0 or later.");
    EXPECT_EQ(text("cd"),
              "The remote host's Quillomar is too old (version unknown). Upgrade it to 4.2.0 or later.");
}

}  // namespace
}  // namespace quillomar::app::testing
