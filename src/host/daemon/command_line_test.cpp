#include "host/daemon/command_line.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/build_info.h"
#include "host/trust/testing/account.h"
#include "platform/testing/virtual_display.h"

namespace quillomar::host {
namespace {

using ::testing::HasSubstr;
using ::testing::StartsWith;
using Words = std::vector<std::string>;

struct Result {
    int status;
    std::string out;
    std::string error;
};
Result run(const Words& arguments) {
    ::testing::internal::CaptureStdout();
    ::testing::internal::CaptureStderr();
    const int status = run_command_line(arguments);
    std::fflush(stdout);
    return {status, ::testing::internal::GetCapturedStdout(), ::testing::internal::GetCapturedStderr()};
}

TEST(CommandLine, FirstDesktopOptionWins) {
    const std::pair<Words, BackendKind> cases[] = {
        {{}, BackendKind::Mock},
        {{"--real"}, BackendKind::RealMacos},
        {{"--backend", "real-linux", "--real"}, BackendKind::RealLinux},
        {{"--backend", "bogus", "--real"}, BackendKind::RealMacos},
        {{"--backend", "--real"}, BackendKind::Mock},
        {{"--backend"}, BackendKind::Mock},
        {{"--backend=bogus", "--backend=real-windows", "--real"}, BackendKind::RealWindows},
    };
    for (const auto& [arguments, kind] : cases) {
        EXPECT_EQ(parse_backend_kind(arguments), kind) << base::debug(arguments);
    }
}

TEST(CommandLine, DoesntTakeAnOptionsValueForAnAddress) {
    const Words arguments = {"--backend", "real-macos", "--real", "127.0.0.1:9999", "-x"};
    EXPECT_EQ(positional_args(arguments), (std::vector<std::string_view>{"127.0.0.1:9999", "-x"}));
}

TEST(CommandLine, SubcommandsPrintToTheRightStream) {
    const struct {
        Words arguments;
        int status;
        std::string out;
        std::string error;
    } cases[] = {
        {{}, 0, "== quillomar-host capabilities (MockBackend) ==\n  os: ", ""},
        {{"-V"}, 0, fmt::format("quillomar-host {}\n", base::kVersion), ""},
        {{"lockscreen-probe-helper"}, 0, "", ""},
        {{"probe", "--backend=real-windows"}, 1, "", "probe FAIL: real Windows backend is only available"},
        {{"auth-config", "bogus"}, 1, "", "auth-config FAIL: "},
        {{"capture-watch", "0"}, 1, "  displays visible from here: 2\n", ""},
        {{"encoder-report", "--bench=64x64:1"}, 0, "== quillomar-host encoder-report ==\n", ""},
        {{"encoder-report", "--bench=axb"}, 2, "== ", "encoder-report: --bench=WxH[:frames]\n"},
        {{"install", "--help"}, 0, "usage: quillomar-host [", ""},
        {{"--help"}, 0, "usage: quillomar-host [", ""},
        {{"install", "nowhere"}, 1, "", "install FAIL: install: 'nowhere' is no address to listen at"},
        {{"install", "--print", "--env", "A=B"}, 1, "", "install FAIL: unknown argument '--env'"},
        {{"install", "--print", "[::]:0", "A=B"}, 1, "", "install FAIL: unknown argument 'A=B'"},
        {{"uninstall", "--dry-run"}, 1, "", "uninstall FAIL: unknown argument '--dry-run'"},
        {{"notice-post", "alone"}, 2, "usage: quillomar-host notice-post <title> <body>\n", ""},
        {{"run", "nowhere"}, 1, "", fmt::format("[host] start quillomar-host {} source=", base::kVersion)},
        {{"service-run", "x"}, 2, "", "service-run needs Windows and a build with --features real-windows\n"},
        {{"restart-autostart"}, 1, "", "restart-autostart is for Windows only\n"},
        {{"serve"}, 2, "", "`serve` is a developer mode and is not included in this build"},
        {{"Probe"}, 2, "", "unknown command: Probe\nusage: quillomar-host [display-report|"},
    };
    testing::HostState host;
    for (const auto& expected : cases) {
        const Result result = run(expected.arguments);
        EXPECT_EQ(result.status, expected.status) << base::debug(expected.arguments);
        EXPECT_THAT(result.out, StartsWith(expected.out)) << base::debug(expected.arguments);
        EXPECT_THAT(result.error, StartsWith(expected.error)) << base::debug(expected.arguments);
        EXPECT_EQ(result.out.empty(), expected.out.empty()) << result.out;
        EXPECT_EQ(result.error.empty(), expected.error.empty()) << result.error;
    }
}

TEST(CommandLine, CaptureWatchFailsOnABlackScreen) {
    testing::HostState host;
    testing::VirtualDisplay black;
    const Result nothing_seen = run({"capture-watch", "1", "--backend=real-linux"});
    EXPECT_EQ(nothing_seen.status, 1);
    EXPECT_THAT(nothing_seen.out, HasSubstr(" frames (0 non-blank), 0 distinct pictures over 1s"));
    EXPECT_EQ(run({"capture-watch", "1"}).status, 0);
}

TEST(CommandLine, HostIdCreatesAKeyOnlyOnce) {
    testing::HostState host;
    const Result first = run({"host-id"});
    ASSERT_EQ(first.out.size(), 33U) << first.error;
    EXPECT_EQ(first.error, "connection_id=0x" + first.out.substr(0, 16) + "\n");
    EXPECT_EQ(run({"host-id"}).out, first.out);
}

TEST(CommandLine, VersionDetailPrintsTheStatusOfTheDaemon) {
    const struct {
        std::string status_file;
        std::string registration;
        std::string trust;
    } cases[] = {
        {"", "unknown (host_status.json unreadable)", "unknown — no host_status.json (daemon not running?)"},
        {"[]", "unknown (status written by a host without registration state)",
         "unknown — no host_status.json (daemon not running?)"},
        {R"({"registration": {"state": "v4", "state_detail": "unseen"}, "trust": {"verified": true}})", "v4",
         "enrollment mode unknown; verified=true (written_at_ms=0)"},
        {R"({"written_at_ms": 9, "registration": {"state": "blocked", "state_reason": "a", "state_detail": "b"},
             "trust": {"verified": false, "enrollment_mode": "enforce", "refusal": "c"}})",
         "blocked (a: b), status written_at_ms=9",
         "REFUSING ALL CONTROLLERS (enforce): c (verified=false, written_at_ms=9)"},
        {R"({"written_at_ms": 9, "registration": {"state": 1},
             "trust": {"verified": false, "enrollment_mode": "observe", "observe_issue": "d"}})",
         "unknown (status written by a host without registration state)",
         "enrollment enforcement DISABLED (observe mode); enforcement would refuse: d (verified=false, "
         "written_at_ms=9)"},
    };
    testing::HostState host;
    EXPECT_THAT(run({"version-detail"}).out,
                HasSubstr("registration (daemon)  unknown (no host_status.json; daemon not running?)\n"));
    for (const auto& expected : cases) {
        host.write("host_status.json", expected.status_file);
        const std::string table = run({"version-detail"}).out;
        EXPECT_THAT(table, HasSubstr("\nregistration (daemon)  " + expected.registration + "\n"));
        EXPECT_THAT(table, HasSubstr("\ntrust (daemon status)  " + expected.trust + "\n"));
    }
}

TEST(CommandLine, VersionDetailReportsAKeyReadableByOtherUsers) {
    testing::HostState host;
    const auto table = [] { return run({"version-detail"}).out; };
    EXPECT_THAT(table(), HasSubstr("identity file access   not created yet\n"));
    host.write("host.key", "key");
    std::filesystem::permissions(host.file("host.key"), std::filesystem::perms(0640));
    EXPECT_THAT(table(), HasSubstr("identity file access   EXPOSED (mode 0640)\n"));
    std::filesystem::permissions(host.file("host.key"), std::filesystem::perms(0600));
    EXPECT_THAT(table(), HasSubstr("identity file access   user-only\n"));
}

}  // namespace
}  // namespace quillomar::host
