#include "host/service/launch_agent.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>

#include "base/files.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"
#include "base/udp_socket.h"
#include "host/service/agent_logs.h"
#include "platform/launch_agent.h"

namespace quillomar::host {
namespace {

using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::StartsWith;

/// A home folder, and a fake service manager that records its arguments.
struct LaunchAgentInstallTest : ::testing::Test {
    testing::TemporaryFolder home;
    testing::ScopedEnvironment environment;
    const std::filesystem::path file = home / "Library/LaunchAgents/com.quillomar.host.plist";
    const std::filesystem::path log = home / ".quillomar/logs/host.err.log";

    LaunchAgentInstallTest() {
        environment.set("HOME", home.path().string());
        environment.set("LANGUAGE", "en");
        environment.set("PATH", (home / "bin").string() + ":/usr/bin:/bin");
        environment.unset("QUILLOMAR_BACKEND_API_BASE");
        environment.set("QUILLOMAR_HOST_ACCOUNT_ID", " inherited ");
        std::filesystem::create_directory(home / "bin");
        answer_with(0);
    }
    /// Sets the service manager's exit status, and the start time in the daemon's status file. No daemon is
    /// actually started.
    void answer_with(int status, const std::string& daemon_start = "99999999999999") {
        const auto program = home / "bin/launchctl";
        std::ofstream(program) << "#!/bin/sh\necho $* >> " << (home / "calls").string()
                               << "\n[ $1 = bootout ] && echo Boot-out failed >&2 || echo Bootstrap "
                                  "complains >&2\necho '{\"started_at_ms\":"
                               << daemon_start << "}' > " << (home / ".quillomar/host_status.json").string()
                               << "\necho '" << kStartFailure << "no port' >> " << log.string() << "\nexit "
                               << status << "\n";
        std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    }
    std::string calls() const { return base::read_text_file(home / "calls", 1000).value_or(""); }
};

template <typename Call>
std::string output_of(Call&& call) {
    ::testing::internal::CaptureStdout();
    call();
    std::fflush(stdout);
    return ::testing::internal::GetCapturedStdout();
}

TEST_F(LaunchAgentInstallTest, DoesntReplaceUnreadableSettings) {
    std::filesystem::create_directories(file.parent_path());
    std::ofstream(file) << "<plist><dict><key>Label";
    const auto refused = install_launch_agent({});
    ASSERT_FALSE(refused);
    EXPECT_THAT(refused.error(), HasSubstr(file.string()));
    EXPECT_EQ(calls(), "");
    output_of([] { EXPECT_TRUE(uninstall_launch_agent(false)); });
    EXPECT_FALSE(std::filesystem::exists(file));
}

TEST_F(LaunchAgentInstallTest, InstallsLoadsAndRemovesTheService) {
    const LaunchAgentOptions options{.listen_address = "0.0.0.0:21230",
                                     .real_desktop = true,
                                     .settings = {"A=b=c", "QUILLOMAR_HOST_ACCOUNT_ID=<x> & 'y'", "EMPTY="}};
    ::testing::internal::CaptureStderr();
    const std::string done = output_of([&] { EXPECT_TRUE(install_launch_agent(options)); });
    EXPECT_EQ(::testing::internal::GetCapturedStderr(), "Bootstrap complains\n")
        << "a missing old service must not be reported";
    EXPECT_EQ(done, "Installed the service com.quillomar.host (" + file.string() + ")\n");
    const std::string domain = "gui/" + std::to_string(::getuid());
    EXPECT_EQ(calls(),
              "bootout " + domain + "/com.quillomar.host\nbootstrap " + domain + " " + file.string() + "\n");
    EXPECT_TRUE(std::filesystem::is_directory(home / ".quillomar/logs"));

    const auto agent = platform::LaunchAgent::read(file);
    ASSERT_TRUE(agent) << agent.error();
    EXPECT_EQ(agent->program_arguments,
              (std::vector<std::string>{std::filesystem::read_symlink("/proc/self/exe"), "run",
                                        "0.0.0.0:21230", "--real"}));
    EXPECT_EQ(agent->environment,
              (std::map<std::string, std::string>{
                  {"A", "b=c"}, {"EMPTY", ""}, {"QUILLOMAR_HOST_ACCOUNT_ID", "<x> & 'y'"}}));
    EXPECT_TRUE(agent->restart_after_failure && !agent->restart_after_success);
    EXPECT_EQ(agent->errors, home / ".quillomar/logs/host.err.log");

    environment.unset("QUILLOMAR_HOST_ACCOUNT_ID");
    ::testing::internal::CaptureStderr();
    output_of([] { EXPECT_TRUE(install_launch_agent({.settings = {"A=new"}})); });
    ::testing::internal::GetCapturedStderr();
    const auto again = platform::LaunchAgent::read(file);
    ASSERT_TRUE(again) << again.error();
    EXPECT_EQ(again->program_arguments, agent->program_arguments) << "the previous arguments are kept";
    EXPECT_EQ(again->environment,
              (std::map<std::string, std::string>{
                  {"A", "new"}, {"EMPTY", ""}, {"QUILLOMAR_HOST_ACCOUNT_ID", "<x> & 'y'"}}));

    EXPECT_EQ(output_of([] { EXPECT_TRUE(uninstall_launch_agent(false)); }),
              "Removed the service com.quillomar.host\n");
    EXPECT_FALSE(std::filesystem::exists(file));
    EXPECT_EQ(output_of([] { EXPECT_TRUE(uninstall_launch_agent(false)); }),
              "The service com.quillomar.host was not installed\n");
}

TEST_F(LaunchAgentInstallTest, SharesFilesWithAnotherControllerAndKeepsAllSettings) {
    const std::string first(64, 'a'), second(64, 'b');
    const auto shared = [&] {
        const auto agent = platform::LaunchAgent::read(file).value();
        EXPECT_EQ(agent.program_arguments.back(), "0.0.0.0:1");
        EXPECT_EQ(agent.environment.at("A"), "b");
        return agent.environment.at("QUILLOMAR_FILE_ROOT") + " " +
               agent.environment.at("QUILLOMAR_FILE_CONTROLLERS");
    };
    EXPECT_THAT(share_files_with(first).error(), StartsWith("This user has no host service"));
    ::testing::internal::CaptureStderr();
    const std::string done = output_of([&] {
        EXPECT_TRUE(install_launch_agent({.listen_address = "0.0.0.0:1", .settings = {"A=b"}}));
        EXPECT_TRUE(share_files_with(first));
        EXPECT_EQ(shared(), "shared=" + home.path().string() + " " + first);
        EXPECT_TRUE(install_launch_agent({.settings = {"QUILLOMAR_FILE_ROOT=shared=/srv"}}));
        EXPECT_TRUE(share_files_with(second));
        EXPECT_EQ(shared(), "shared=/srv " + first + "," + second);
    });
    ::testing::internal::GetCapturedStderr();
    EXPECT_THAT(done, EndsWith("\nThis controller can now read /srv\n"));
    EXPECT_THAT(share_files_with("x").error(), StartsWith("'x' is no controller key"));
}

TEST_F(LaunchAgentInstallTest, DryRunPrintsTheSteps) {
    const std::string shown = output_of(
        [] { EXPECT_TRUE(install_launch_agent({.listen_address = "[::]:1", .print_only = true})); });
    EXPECT_THAT(shown, HasSubstr("# [print-only] would write: " + file.string() + "\n"));
    EXPECT_THAT(shown,
                HasSubstr("        <key>QUILLOMAR_HOST_ACCOUNT_ID</key>\n        <string>inherited</string>\n"
                          "    </dict>\n\n    <key>StandardOutPath</key>\n"));
    output_of([] { EXPECT_TRUE(uninstall_launch_agent(true)); });
    EXPECT_FALSE(std::filesystem::exists(home / "Library"));
    EXPECT_EQ(calls(), "");
}

TEST_F(LaunchAgentInstallTest, ReportsErrors) {
    const auto error = [](const std::string& address, std::vector<std::string> settings) {
        return install_launch_agent({.listen_address = address, .settings = std::move(settings)}).error();
    };
    EXPECT_EQ(error("10.0.0.1", {}),
              "install: '10.0.0.1' is no address to listen at (an example: 0.0.0.0:21230)");
    EXPECT_EQ(error("", {"FOO"}), "install --env requires KEY=VALUE");
    EXPECT_EQ(error("", {"=1"}), "install --env key must not be empty");
    EXPECT_EQ(error("", {"9A=1"}), "install --env invalid key '9A'");
    EXPECT_FALSE(std::filesystem::exists(home / "Library"));

    answer_with(5);
    EXPECT_EQ(error("0.0.0.0:1", {}), "launchctl bootstrap failed with exit status: 5 (the service's file " +
                                          file.string() + " is written)");
    EXPECT_TRUE(std::filesystem::exists(file));
    answer_with(0, "1");
    EXPECT_THAT(install_launch_agent({.listen_address = "0.0.0.0:1", .timeout = 100ms}).error(),
                HasSubstr("The daemon could not start: no port (see " + log.string() + ")"));
    EXPECT_THAT(calls(), EndsWith("/com.quillomar.host\n")) << "the failed service is unloaded";
    const auto others = base::UdpSocket::bind({base::IpAddress::v4(127, 0, 0, 1), 0}).value();
    EXPECT_THAT(error(others.local_address()->text(), {}),
                StartsWith("Another program is using the port of 127"));
    environment.unset("HOME");
    EXPECT_EQ(error("0.0.0.0:1", {}), "HOME is not set");
}

}  // namespace
}  // namespace quillomar::host
