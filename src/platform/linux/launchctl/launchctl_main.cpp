#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <csignal>
#include <span>

#include "base/child_process.h"
#include "base/environment.h"
#include "base/executable_path.h"
#include "base/file_lock.h"
#include "base/files.h"
#include "base/strings.h"
#include "platform/linux/launchctl/agent_keeper.h"
#include "platform/linux/launchctl/autostart.h"

/// A service manager for the current user's agents. An agent is a program that runs as long as the desktop
/// session, is restarted if it fails, and starts again at the next login.
namespace quillomar::platform {
namespace {

// Exit statuses that callers depend on.
constexpr int kUsage = 64;
constexpr int kNoSuchProcess = 3;
constexpr int kBootstrapFailed = 5;
constexpr int kNotLoaded = 113;

constexpr Duration kBootoutTimeout = 30s;
/// Timeout for checking whether an agent's lock is held by its keeper. Other processes that check the lock
/// hold it for a shorter time. The distinction matters, because the keeper's process may receive signals.
constexpr Duration kLockTimeout = 100ms;
constexpr std::string_view kReady = "ready";
/// Argument at login. If the agent is running on another desktop of the user, it stays there until that
/// desktop is closed.
constexpr std::string_view kWaitForOtherDesktop = "in-turn";

using Arguments = std::span<const std::string>;

bool is_held(const std::filesystem::path& lock_file) {
    std::error_code error;
    if (!std::filesystem::exists(lock_file, error)) return false;
    const auto lock = base::FileLock::acquire(lock_file, kLockTimeout);
    return !lock && std::holds_alternative<base::FileLock::Busy>(lock.error());
}

/// Returns the name of the domain for the user's agents with a desktop.
std::string own_domain() { return "gui/" + std::to_string(::getuid()); }

/// Returns the folder for files that are only valid during this login. It is local, while the home folder may
/// be on a network share without locks, or in use on another computer, too.
std::filesystem::path runtime_folder() {
    const auto folder = base::trimmed_environment("XDG_RUNTIME_DIR");
    return folder.value_or("/run/user/" + std::to_string(::getuid()));
}

std::optional<AgentFiles> files_of(const std::string& label) {
    const auto home = base::state_folder();
    if (!home || !is_label(label)) return std::nullopt;
    const std::filesystem::path in_home = *home / "agents", local = runtime_folder();
    std::error_code error;
    // Keepers that were started by an earlier version hold their lock in the home folder.
    const bool use_home =
        !std::filesystem::is_directory(local, error) || is_held(in_home / (label + ".lock"));
    const std::filesystem::path folder = use_home ? in_home : local / "quillomar/agents";
    if (!base::create_folders(folder)) return std::nullopt;
    return AgentFiles{folder / label, folder / (label + ".lock")};
}

/// Returns the label from "gui/501/label", or std::nullopt if that is another user's domain.
std::optional<std::string> own_label(const std::string& target) {
    const std::string domain = own_domain() + "/";
    if (!target.starts_with(domain)) return std::nullopt;
    return target.substr(domain.size());
}

/// Returns what the agent's keeper has written, or std::nullopt if the agent has no keeper.
std::optional<std::string> state_of(const AgentFiles& files) {
    if (!is_held(files.lock)) return std::nullopt;
    auto state = base::read_text_file(files.state, 1 << 16);
    return state ? std::optional(*std::move(state)) : std::nullopt;
}

std::optional<pid_t> keeper_of(const AgentFiles& files) {
    constexpr std::string_view kName = "keeper = ";
    const std::string state = state_of(files).value_or("");
    const std::size_t at = state.find(kName);
    if (at == std::string::npos) return std::nullopt;
    const std::size_t begin = at + kName.size();
    const auto id = base::parse_u64(state.substr(begin, state.find('\n', begin) - begin));
    return id ? std::optional(static_cast<pid_t>(*id)) : std::nullopt;
}

/// Returns false if the agent isn't running or doesn't end in time.
bool end_agent(const AgentFiles& files) {
    const auto keeper = keeper_of(files);
    if (!keeper || ::kill(*keeper, SIGTERM) != 0) return false;
    return base::FileLock::acquire(files.lock, kBootoutTimeout).has_value();
}

int fail_with(std::string_view what, int status, std::string_view reason) {
    fmt::print(stderr, "{} failed: {}: {}\n", what, status, reason);
    return status;
}

/// Starts the process that keeps the agent running. Blocks until that process reports that it is ready.
Outcome<std::string> start_keeper(const std::vector<std::string>& command) {
    auto keeper = base::ChildProcess::start(
        command, {.input = "/dev/null", .errors = "/dev/null", .pipe_output = true});
    if (!keeper) return fail(keeper.error().message());
    const auto reply = base::read_file(keeper->output(), 4096);
    if (reply && text_of(*reply) == kReady) return {};
    return fail(reply ? std::string(text_of(*reply)) : reply.error().message());
}

/// Starts an agent, or restarts it if it is running. At login, the agent may already be running on another
/// desktop of the same user. In this case, it moves to this desktop when the other one is closed.
int bootstrap(Arguments arguments) {
    const bool at_login = arguments.size() == 3 && arguments[2] == kWaitForOtherDesktop;
    if ((arguments.size() != 2 && !at_login) || arguments[0] != own_domain()) return kUsage;
    std::error_code error;
    const std::string property_list = std::filesystem::absolute(arguments[1], error).string();
    const std::string program = base::executable_path();
    const auto agent = LaunchAgent::read(property_list);
    if (!agent) return fail_with("Bootstrap", kBootstrapFailed, agent.error());
    const auto files = files_of(agent->label);
    if (!files) return fail_with("Bootstrap", kBootstrapFailed, "no folder for the agent's state");

    const bool wait_for_other_desktop =
        at_login && state_of(*files).value_or("").find(kNoDesktop) == std::string::npos;
    if (!wait_for_other_desktop) end_agent(*files);
    std::vector<std::string> keep = {program, "keep", property_list};
    if (wait_for_other_desktop) keep.emplace_back(kWaitForOtherDesktop);
    if (const auto started = start_keeper(keep); !started) {
        return fail_with("Bootstrap", kBootstrapFailed, started.error());
    }
    if (at_login) return 0;
    const auto entered = run_at_login(
        agent->label, {program, "bootstrap", own_domain(), property_list, std::string(kWaitForOtherDesktop)});
    return entered ? 0 : fail_with("Bootstrap", kBootstrapFailed, entered.error().message());
}

int bootout(Arguments arguments) {
    const auto label = arguments.size() == 1 ? own_label(arguments[0]) : std::nullopt;
    const auto files = label ? files_of(*label) : std::nullopt;
    if (!files) return kUsage;
    forget_at_login(*label);
    return end_agent(*files) ? 0 : fail_with("Boot-out", kNoSuchProcess, "No such process");
}

/// Starts an agent that should run but has no keeper, like the next login would. This happens if its program
/// was removed and installed again, or if the desktop doesn't start programs at login.
int kickstart(Arguments arguments) {
    const auto label = arguments.size() == 1 ? own_label(arguments[0]) : std::nullopt;
    const auto files = label ? files_of(*label) : std::nullopt;
    if (!files) return kUsage;
    if (state_of(*files)) return 0;
    if (!runs_at_login(*label)) return fail_with("Kickstart", kNotLoaded, "The service isn't loaded");
    const auto agents = base::state_folder()->parent_path() / "Library/LaunchAgents";
    return bootstrap(std::vector<std::string>{own_domain(), agents / (*label + ".plist"),
                                              std::string(kWaitForOtherDesktop)});
}

int print(Arguments arguments) {
    const auto label = arguments.size() == 1 ? own_label(arguments[0]) : std::nullopt;
    const auto files = label ? files_of(*label) : std::nullopt;
    if (!files) return kUsage;
    if (const auto state = state_of(*files)) {
        fmt::print("{}", *state);
    } else if (runs_at_login(*label)) {
        fmt::print("{} = {{\n\tstate = not running\n}}\n", *label);
    } else {
        fmt::print(stderr, "Could not find service \"{}\" in domain {}\n", *label, own_domain());
        return kNotLoaded;
    }
    return 0;
}

void report_ready() {
    fmt::print("{}", kReady);
    std::fflush(stdout);
    const base::FileDescriptor silence(::open("/dev/null", O_WRONLY | O_CLOEXEC));
    ::dup2(silence.get(), STDOUT_FILENO);
}

/// The process that bootstrap starts. It detaches from the terminal, and prints kReady when the agent is
/// running or waiting for another desktop to close.
int keep(Arguments arguments) {
    const bool wait_for_other_desktop = arguments.size() == 2 && arguments[1] == kWaitForOtherDesktop;
    if (arguments.size() != 1 && !wait_for_other_desktop) return kUsage;
    auto agent = LaunchAgent::read(arguments[0]);
    const auto files = agent ? files_of(agent->label) : std::nullopt;
    if (!files) return kUsage;
    // The timeout is needed because other processes hold the lock briefly to check the state.
    const auto lock = base::FileLock::acquire(files->lock, 1s);
    if (!lock && !wait_for_other_desktop) {
        fmt::print("cannot lock {}: {}", files->lock.string(), base::debug(lock.error()));
        return kBootstrapFailed;
    }
    ::setsid();
    if (::chdir("/") != 0) return kBootstrapFailed;
    if (lock) {
        keep_agent(*agent, *files, report_ready);
        return 0;
    }
    report_ready();
    const auto next_lock = wait_for_agent_lock(*files, [&] { return runs_at_login(agent->label); });
    agent = LaunchAgent::read(arguments[0]);  // the agent may have been reinstalled in the meantime
    if (next_lock && agent) keep_agent(*agent, *files, [] {});
    return 0;
}

int start_supervised(Arguments arguments) {
    const auto keeper = arguments.size() > 1 ? base::parse_u64(arguments[0]) : std::nullopt;
    return keeper ? run_supervised(static_cast<pid_t>(*keeper), arguments.subspan(1)) : kUsage;
}

int run(Arguments arguments) {
    const std::string command = arguments.empty() ? "" : arguments.front();
    int status = kUsage;
    if (command == "bootstrap") status = bootstrap(arguments.subspan(1));
    if (command == "bootout") status = bootout(arguments.subspan(1));
    if (command == "kickstart") status = kickstart(arguments.subspan(1));
    if (command == "print") status = print(arguments.subspan(1));
    if (command == "keep") status = keep(arguments.subspan(1));
    if (command == kRunSupervised) status = start_supervised(arguments.subspan(1));
    if (status == kUsage) {
        fmt::print(stderr,
                   "usage: launchctl bootstrap {0} PROPERTY_LIST | bootout {0}/LABEL | kickstart {0}/LABEL | "
                   "print {0}/LABEL\n",
                   own_domain());
    }
    return status;
}

}  // namespace
}  // namespace quillomar::platform

int main(int count, char** values) {
    return quillomar::platform::run(std::vector<std::string>(values + 1, values + count));
}
