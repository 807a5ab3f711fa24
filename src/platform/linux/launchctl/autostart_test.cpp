#include "platform/linux/launchctl/autostart.h"

#include <gtest/gtest.h>

#include "base/files.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::platform {
namespace {

TEST(Autostart, QuotesCommandsForDesktopEntries) {
    testing::TemporaryFolder settings;
    testing::ScopedEnvironment environment;
    environment.set("XDG_CONFIG_HOME", settings.path().string());
    ASSERT_TRUE(run_at_login("org.example", {"/opt/My 程序/a", R"(100% "$x" `y` \z)"}));
    EXPECT_EQ(base::read_text_file(settings / "autostart/org.example.desktop", 1000),
              "[Desktop Entry]\nType=Application\nName=org.example\nNoDisplay=true\n"
              R"(Exec="/opt/My 程序/a" "100%% \\"\\$x\\" \\`y\\` \\\\z")"
              "\n");
    EXPECT_TRUE(runs_at_login("org.example"));
    forget_at_login("org.example");
    EXPECT_FALSE(runs_at_login("org.example"));
    EXPECT_TRUE(std::filesystem::is_empty(settings / "autostart"));
}

}  // namespace
}  // namespace quillomar::platform
