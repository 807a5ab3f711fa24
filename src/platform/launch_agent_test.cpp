#include "platform/launch_agent.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/testing/temporary_folder.h"

namespace quillomar::platform {
namespace {

std::expected<LaunchAgent, std::string> read(const std::string& members) {
    testing::TemporaryFolder folder;
    std::ofstream(folder / "agent.plist")
        << "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<!DOCTYPE plist>\n"
        << "<plist version=\"1.0\">\n<dict>" << members << "</dict>\n</plist>\n";
    return LaunchAgent::read(folder / "agent.plist");
}

const std::string kLabel = "<key>Label</key><string>org.example.agent-1</string>";
const std::string kProgram =
    "<key>ProgramArguments</key><array><string>/bin/a &amp; b</string><string/></array>";

TEST(LaunchAgent, IsParsedFromItsPropertyList) {
    const auto agent = read(kLabel + kProgram + R"(
        <!-- <key>ignored</key> -->
        <key>Unknown</key><array><dict><key>a</key><integer>1</integer></dict><true/></array>
        <key>KeepAlive</key><dict><key>SuccessfulExit</key><false/></dict>
        <key>EnvironmentVariables</key><dict><key>A</key><string>&lt;1&gt;=&quot;</string></dict>
        <key>StandardErrorPath</key><string>/tmp/错误</string>)");
    ASSERT_TRUE(agent) << agent.error();
    EXPECT_EQ(agent->label, "org.example.agent-1");
    EXPECT_EQ(agent->program_arguments, (std::vector<std::string>{"/bin/a & b", ""}));
    EXPECT_EQ(agent->environment, (std::map<std::string, std::string>{{"A", "<1>=\""}}));
    EXPECT_TRUE(agent->restart_after_failure);
    EXPECT_FALSE(agent->restart_after_success);
    EXPECT_EQ(agent->output, std::nullopt);
    EXPECT_EQ(agent->errors, "/tmp/错误");
}

TEST(LaunchAgent, RejectsADamagedPropertyList) {
    for (const std::string& members :
         {kLabel, kProgram, kLabel + "<key>ProgramArguments</key><array><true/></array>",
          kProgram + "<key>Label</key><string>../escape</string>", kLabel + kProgram + "<key>a</key>",
          kLabel + kProgram + "<key>a</key><string>&unknown;</string>", kLabel + kProgram + "stray",
          kLabel + kProgram + "<string>no key</string>", kLabel + kProgram + "<key>a</key><string>x</key>"}) {
        EXPECT_FALSE(read(members)) << members;
    }
    std::string deep = kLabel + kProgram + "<key>a</key>";
    for (int level = 0; level < 100'000; ++level) deep += "<array>";
    EXPECT_FALSE(read(deep));
    EXPECT_FALSE(LaunchAgent::read("/no/such/file"));
}

}  // namespace
}  // namespace quillomar::platform
