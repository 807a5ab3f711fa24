#include <gmock/gmock.h>

#include <filesystem>
#include <nlohmann/json.hpp>

#include "base/channel.h"
#include "base/child_process.h"
#include "base/environment.h"
#include "base/files.h"
#include "base/stored_file.h"
#include "fixture.h"
#include "platform/testing/gnome_desktop.h"
#include "platform/testing/message_bus.h"

namespace quillomar::e2e {
namespace {

using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::StartsWith;

/// Runs the daemon as a service, on desktops with and without a message bus.
class ServiceTest : public DesktopTest, public ::testing::WithParamInterface<bool> {
 protected:
    ServiceTest() {
        environment_.unset("DBUS_SESSION_BUS_ADDRESS");
        environment_.unset("XDG_CONFIG_HOME");
        environment_.set("XDG_RUNTIME_DIR", home_.path());
        environment_.set("LANGUAGE", "en");
        if (GetParam()) bus_.emplace();
    }
    ~ServiceTest() override {
        run_host({"uninstall"});
        if (HasFailure()) std::fputs(daemon_log().c_str(), stderr);
        EXPECT_EQ(daemon_log().find("Sanitizer"), std::string::npos);
    }

    std::string daemon_log() const {
        return base::read_text_file(home_ / ".quillomar/logs/host.err.log", 1 << 20).value_or("");
    }
    /// Returns the service manager's output and its exit code.
    static std::pair<std::string, int> print() { return launchctl("print"); }
    static std::pair<std::string, int> launchctl(const std::string& command) {
        auto program = base::ChildProcess::start(
                           {kLaunchctl, command, "gui/" + std::to_string(::getuid()) + "/com.quillomar.host"},
                           {.errors = "/dev/null", .pipe_output = true})
                           .value();
        const Bytes output = base::read_file(program.output(), 10'000).value();
        return {std::string(text_of(output)), program.wait().code().value()};
    }
    /// Waits until a daemon with another process id than `before` is running, and returns its status.
    nlohmann::json status_after(pid_t before) const {
        nlohmann::json status;
        EXPECT_TRUE(testing::eventually("another daemon", [&] {
            const auto text = base::read_text_file(home_ / ".quillomar/host_status.json", 10'000);
            if (text) status = nlohmann::json::parse(*text);
            return text && status.at("pid") != before;
        }));
        return status;
    }

    void log_in() const {
        const std::string entry = base::read_text_file(autostart_, 10'000).value();
        const std::size_t command = entry.find("Exec=") + 5;
        // A shell interprets the quotes in the entry correctly, too.
        Program({"sh", "-c", entry.substr(command, entry.find('\n', command) - command)}).finish();
    }

    /// Replaces the service manager's program while it runs, like an update.
    static void replace_service_manager() {
        const std::string fresh = kLaunchctl.string() + "." + std::to_string(::getpid());
        std::filesystem::copy_file(kLaunchctl, fresh);
        std::filesystem::rename(fresh, kLaunchctl);
    }

    static inline const std::string kStartsAtNextLogin = "\tstate = not running\n";
    static inline const std::filesystem::path kLaunchctl =
        std::filesystem::path(HOST_PROGRAM).parent_path() / "launchctl";
    const std::filesystem::path autostart_ = home_ / ".config/autostart/com.quillomar.host.desktop";
    std::optional<testing::MessageBus> bus_;
};
INSTANTIATE_TEST_SUITE_P(Bus, ServiceTest, ::testing::Values(false, true),
                         [](const auto& test) { return test.param ? "With" : "Without"; });

TEST_P(ServiceTest, RestartsWhenKilledAndStopsWhenUninstalled) {
    base::Channel<std::string> banners;
    std::optional<testing::BusProgram> notice_centre;
    if (bus_) {
        notice_centre.emplace(
            std::vector<std::string>{"org.freedesktop.Notifications"}, [&](sd_bus_message* call) {
                const char *program = "", *icon = "", *title = "";
                std::uint32_t replaces = 0;
                if (sd_bus_message_read(call, "suss", &program, &replaces, &icon, &title) > 0)
                    banners.send(title);
                return sd_bus_reply_method_return(call, "u", 1u);
            });
    }
    const std::string trusted = base::environment("QUILLOMAR_TRUSTED_CONTROLLER_PUBKEYS_HEX").value();
    const std::vector<std::string> install = {"install", "127.0.0.1:0", "--real",
                                              "--env=QUILLOMAR_HOST_TRUST_BINDING_MODE=observe",
                                              "--env=QUILLOMAR_TRUSTED_CONTROLLER_PUBKEYS_HEX=" + trusted};
    EXPECT_THAT(run_host(install), HasSubstr("Installed the service com.quillomar.host"));
    EXPECT_TRUE(std::filesystem::exists(autostart_));
    const pid_t first = status_after(0).at("pid");
    EXPECT_THAT(print().first, HasSubstr("\tstate = running\n\tpid = " + std::to_string(first) + "\n"));
    replace_service_manager();
    ::kill(first, SIGKILL);
    const pid_t second = status_after(first).at("pid");
    EXPECT_THAT(print().first, HasSubstr("\tpid = " + std::to_string(second) + "\n"));
    EXPECT_THAT(daemon_log(), HasSubstr("[launchctl] the program has ended: signal: 9\n"));

    // If the daemon's keeper was killed, no process would know about the daemon.
    const std::string keeper = print().first;
    ::kill(std::stoi(keeper.substr(keeper.find("keeper = ") + 9)), SIGKILL);
    const std::string running = "/proc/" + std::to_string(second) + "/exe";
    EXPECT_TRUE(testing::eventually("the daemon's end", [&] { return !std::filesystem::exists(running); }));
    EXPECT_THAT(print().first, HasSubstr(kStartsAtNextLogin));
    run_host(install);
    const auto status = status_after(second);
    const pid_t third = status.at("pid");

    RemoteControl controller(value_after("host_id=", daemon_log()), status.at("bind_addr"), key(1));
    EXPECT_EQ(controller.connect_result, "ok");
    EXPECT_THAT(daemon_log(), HasSubstr("session started with key " + public_key(1)));
    if (bus_) {
        EXPECT_EQ(banners.recv_until(base::monotonic_now() + testing::kTimeout), "Being remotely controlled");
    }
    EXPECT_THAT(run_host({"end-session"}),
                StartsWith("end-session: ended the session of controller key " + public_key(1)));
    controller.execute("wait 0.2");
    controller.finish();
    EXPECT_THAT(controller.transcript(), HasSubstr("RemoteClosed"))
        << "the controller was notified immediately";

    // Controllers reconnect after a restart, but not after the user has turned off remote control.
    pid_t last = third;
    const auto end_session_by = [&](const std::vector<std::string>& command) {
        run_host(install);  // the new daemon no longer refuses the controller
        const auto now = status_after(last);
        last = now.at("pid");
        RemoteControl next(value_after("host_id=", daemon_log()), now.at("bind_addr"), key(1));
        EXPECT_EQ(next.connect_result, "ok");
        const std::string output = run_host(command);
        next.execute("wait 0.2");
        next.finish();
        return output + next.transcript();
    };
    EXPECT_THAT(end_session_by(install), HasSubstr("RemoteClosed(0)"));
    last = status_after(last).at("pid");
    EXPECT_THAT(end_session_by({"uninstall"}),
                AllOf(HasSubstr("Removed the service com.quillomar.host\n"), HasSubstr("RemoteClosed(9)")));
    EXPECT_EQ(::kill(last, 0), -1) << "the daemon is gone";
    EXPECT_EQ(print().second, 113);
    EXPECT_FALSE(std::filesystem::exists(autostart_));
}

TEST_P(ServiceTest, CanBeStartedAfterThePackageWasReinstalled) {
    run_host({"install", "127.0.0.1:0", "--real"});
    const pid_t daemon = status_after(0).at("pid");
    // The package's script stops the service like this before the programs are removed.
    const std::string running = print().first;
    ::kill(std::stoi(running.substr(running.find("keeper = ") + 9)), SIGTERM);
    EXPECT_TRUE(testing::eventually("the service's end",
                                    [] { return print().first.find("pid") == std::string::npos; }));

    EXPECT_EQ(launchctl("kickstart").second, 0);
    const pid_t next = status_after(daemon).at("pid");
    EXPECT_EQ(launchctl("kickstart").second, 0);
    EXPECT_THAT(print().first, HasSubstr("\tpid = " + std::to_string(next) + "\n"))
        << "a running daemon was restarted";
    run_host({"uninstall"});
    EXPECT_NE(launchctl("kickstart").second, 0);
}

TEST_P(ServiceTest, MovesToTheUsersOtherDesktopWhenItsOwnCloses) {
    run_host({"install", "127.0.0.1:0", "--real"});
    const pid_t daemon = status_after(0).at("pid");
    const testing::VirtualDisplay second;
    log_in();
    EXPECT_THAT(print().first, HasSubstr("\tpid = " + std::to_string(daemon) + "\n"));
    const std::string now = std::getenv("DISPLAY");
    display_.end();
    environment_.set("DISPLAY", now);
    const pid_t next = status_after(daemon).at("pid");
    EXPECT_THAT(print().first, HasSubstr("\tpid = " + std::to_string(next) + "\n"));
    run_host({"uninstall"});
}

TEST_P(ServiceTest, EndsWithTheDesktopAndStartsWithTheNextLogin) {
    run_host({"install", "127.0.0.1:0", "--real"});
    const pid_t daemon = status_after(0).at("pid");
    display_.end();
    EXPECT_TRUE(testing::eventually("the service's end", [] {
        return print() == std::pair("com.quillomar.host = {\n" + kStartsAtNextLogin + "}\n", 0);
    }));
    EXPECT_EQ(::kill(daemon, 0), -1);

    const testing::VirtualDisplay next_login;
    log_in();
    const pid_t next = status_after(daemon).at("pid");
    EXPECT_THAT(print().first, HasSubstr("\tpid = " + std::to_string(next) + "\n"));
    run_host({"uninstall"});
}

TEST_P(ServiceTest, ReplacesTheSupervisorOfAnEarlierVersion) {
    const auto files = home_ / ".quillomar/agents";
    std::filesystem::create_directories(files);
    const std::string name = files / "com.quillomar.host";
    Program keeper({"flock", "--no-fork", name + ".lock", "sh", "-c", "echo ready; exec sleep 100"});
    EXPECT_TRUE(keeper.line_with("ready"));
    const std::string state = "\tkeeper = " + std::to_string(keeper.id()) + "\n\tstate = running\n";
    EXPECT_TRUE(base::store_file(name, bytes_of(state)));
    EXPECT_EQ(print().first, state);

    run_host({"install", "127.0.0.1:0", "--real"});
    const pid_t daemon = status_after(0).at("pid");
    EXPECT_THAT(print().first, HasSubstr("\tpid = " + std::to_string(daemon) + "\n"));
    EXPECT_EQ(keeper.next_line(), std::nullopt) << "the old supervisor is still running";
    run_host({"uninstall"});
}

TEST_P(ServiceTest, NeedsNoLocksInTheHomeFolder) {
    // Makes locking fail, as with files on some network shares.
    std::filesystem::create_directories(home_ / ".quillomar/agents/com.quillomar.host.lock");
    run_host({"install", "127.0.0.1:0", "--real"});
    const pid_t daemon = status_after(0).at("pid");
    EXPECT_THAT(print().first, HasSubstr("\tpid = " + std::to_string(daemon) + "\n"));
    run_host({"uninstall"});
}

class WaylandServiceTest : public ServiceTest {};
INSTANTIATE_TEST_SUITE_P(Gnome, WaylandServiceTest, ::testing::Values(false));

TEST_P(WaylandServiceTest, FollowsTheUserToAnX11Desktop) {
    testing::GnomeDesktop gnome;
    environment_.set("HOME", home_.path());
    environment_.set("WAYLAND_DISPLAY", "wayland-0");
    environment_.unset("DISPLAY");  // GNOME's X server only runs while a program needs it
    run_host({"install", "127.0.0.1:0", "--real"});
    const pid_t daemon = status_after(0).at("pid");
    EXPECT_THAT(run_host({"probe", "--real"}), HasSubstr("backend: Pipewire"));
    gnome.end();
    EXPECT_TRUE(testing::eventually(
        "the service's end", [] { return print().first.find(kStartsAtNextLogin) != std::string::npos; }));

    const testing::VirtualDisplay next_login;
    log_in();
    const pid_t next = status_after(daemon).at("pid");
    EXPECT_THAT(print().first, HasSubstr("\tpid = " + std::to_string(next) + "\n"));
}

class UpdateTest : public DesktopTest {
 protected:
    UpdateTest() {
        install_program();
        host_.emplace(std::vector<std::string>{program_, "run", "127.0.0.1:0", "--real"});
        read_start();
    }

    void install_program() const {
        std::filesystem::copy_file(HOST_PROGRAM, home_ / "new");
        std::filesystem::rename(home_ / "new", program_);
    }
    /// Blocks until the daemon, or its replacement, has started.
    void read_start() {
        const std::string start = host_->line_with("listening=").value_or("");
        host_id_ = value_after("host_id=", start);
        address_ = value_after("listening=", start);
    }
    RemoteControl connect() const { return {host_id_, address_, key(1)}; }

    const testing::MessageBus bus_;
    std::atomic<bool> screen_locked_ = false;
    const testing::BusProgram screen_saver_{{"org.freedesktop.ScreenSaver"}, [&](sd_bus_message* call) {
                                                return sd_bus_reply_method_return(
                                                    call, "b", static_cast<int>(screen_locked_));
                                            }};
    const std::filesystem::path program_ = home_ / "quillomar-host";
    std::optional<Program> host_;
    std::string host_id_, address_;
};

TEST_F(UpdateTest, IsAppliedOnceNoControllerIsConnected) {
    RemoteControl controller = connect();
    ASSERT_EQ(controller.connect_result, "ok");
    install_program();
    EXPECT_EQ(controller.execute("wait 5"), "ok");
    EXPECT_THAT(host_->transcript(), Not(HasSubstr("updated")));
    controller.finish();
    const std::string id = host_id_;
    read_start();
    EXPECT_EQ(host_id_, id);
}

TEST_F(UpdateTest, WaitsWhileAControllerIsBeingRefused) {
    const RemoteControl unwanted = connect();
    ASSERT_EQ(unwanted.connect_result, "ok");
    EXPECT_THAT(run_host({"end-session"}), HasSubstr("ended the session"));
    install_program();
    EXPECT_EQ(host_->line_with("updated", 15s), std::nullopt);
    EXPECT_NE(connect().connect_result, "ok");
}

TEST_F(UpdateTest, WaitsUntilTheUserWasNotifiedOfAllSessions) {
    screen_locked_ = true;
    RemoteControl controller = connect();
    ASSERT_EQ(controller.connect_result, "ok");
    controller.finish();
    install_program();
    EXPECT_EQ(host_->line_with("updated", 10s), std::nullopt);
    screen_locked_ = false;
    EXPECT_TRUE(host_->line_with("updated"));
}

}  // namespace
}  // namespace quillomar::e2e
