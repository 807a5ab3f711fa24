#include "platform/linux/launchctl/agent_keeper.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/prctl.h>
#include <sys/signalfd.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <csignal>

#include "base/child_process.h"
#include "base/environment.h"
#include "base/files.h"
#include "base/log_streams.h"
#include "base/poll.h"
#include "base/rate_limits.h"
#include "base/stored_file.h"
#include "platform/linux/x_connection.h"

namespace quillomar::platform {
namespace {

constexpr base::Backoff kRestartWait{.first = 1s, .max = 10s};
/// A program that has run for this long is restarted without a longer delay.
constexpr Duration kStableRunTime = 10s;
constexpr Duration kShutdownTimeout = 20s;
constexpr Duration kPollInterval = 1s;  ///< interval for checking whether another keeper has ended
constexpr int kCannotRun = 127;

/// Blocks the termination signals. The returned descriptor becomes readable when one arrives.
base::FileDescriptor hold_end_signals() {
    sigset_t signals;
    sigemptyset(&signals);
    for (const int signal : {SIGTERM, SIGINT, SIGHUP}) sigaddset(&signals, signal);
    sigprocmask(SIG_BLOCK, &signals, nullptr);
    return base::FileDescriptor(::signalfd(-1, &signals, SFD_CLOEXEC));
}

/// Connects to the display server of a Wayland desktop. Returns an invalid descriptor on other desktops.
base::FileDescriptor connect_to_wayland() {
    const auto name = base::trimmed_environment("WAYLAND_DISPLAY");
    if (!name) return {};
    const std::filesystem::path folder = base::environment("XDG_RUNTIME_DIR").value_or("");
    const std::string path = folder / *name;
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    if (path.size() >= sizeof(address.sun_path)) return {};
    path.copy(address.sun_path, path.size());
    base::FileDescriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const int status = ::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address));
    return status == 0 ? std::move(socket) : base::FileDescriptor();
}

/// The desktop that the user is logged in to. It ends when its display server exits. On Wayland, this isn't
/// the X server, which can exit and start at any time.
class DesktopSession {
 public:
    bool exists() const { return wayland_ || x_server_; }
    /// Becomes readable when the desktop has ended, but can also be readable before.
    int descriptor() const { return x_server_ ? x_server_->descriptor() : wayland_.get(); }
    bool over() {
        if (x_server_) {
            x_server_->sync();
            return x_server_->lost();
        }
        // The server sends nothing, because this process sends no requests.
        const auto closed = base::wait_for_input({wayland_.get()}, base::monotonic_now());
        return closed && *closed;
    }

 private:
    const base::FileDescriptor wayland_ = connect_to_wayland();
    std::expected<XConnection, CaptureError> x_server_ =
        wayland_ ? fail(CaptureError()) : XConnection::open();
};

/// Returns the desktop's environment with the agent's variables. Variables of this project are taken only
/// from the agent.
std::vector<std::string> environment_of(const LaunchAgent& agent) {
    std::vector<std::string> variables;
    for (char** variable = environ; *variable; ++variable) {
        const std::string_view text = *variable;
        const std::string name(text.substr(0, text.find('=')));
        if (!name.starts_with("QUILLOMAR_") && !agent.environment.contains(name))
            variables.emplace_back(text);
    }
    for (const auto& [name, value] : agent.environment)
        variables.push_back(fmt::format("{}={}", name, value));
    return variables;
}

class Keeper {
 public:
    Keeper(const LaunchAgent& agent, const AgentFiles& files) : agent_(agent), files_(files) {}

    void run(const std::function<void()>& started_once) {
        for (bool first = true; !ending_; first = false) {
            start();
            if (first) started_once();
            const Instant started = base::monotonic_now();
            while (program_ && !program_->exited() && !ending_) wait(std::nullopt);
            if (ending_) break;
            log(program_ ? "the program has ended: " + program_->exited()->text()
                         : "the program can't be started");
            const bool success = program_ && program_->exited()->success();
            program_.reset();
            const bool again = success ? agent_.restart_after_success : agent_.restart_after_failure;
            write_state();
            const Instant now = base::monotonic_now();
            failures_ = now - started >= kStableRunTime ? 0 : failures_ + 1;
            const auto next = again ? std::optional(now + kRestartWait.after(failures_)) : std::nullopt;
            while (!ending_ && (!next || base::monotonic_now() < *next)) wait(next);
        }
        log(desktop_.over() ? "stopping, because the user has logged out" : "stopping, as requested");
        end_program();
        std::error_code ignored;
        std::filesystem::remove(files_.state, ignored);
    }

 private:
    /// Appends a line to the agent's log, because a program that is killed can't log its end.
    void log(const std::string& text) const {
        if (!agent_.errors) return;
        const auto file = base::open_file(*agent_.errors, O_WRONLY | O_CREAT | O_APPEND, 0666);
        const std::string line = fmt::format("{}[launchctl] {}\n", base::log_line_start(), text);
        if (file) (void)base::write_all(*file, bytes_of(line));
    }

    void start() {
        // This path leads to the running program even after an update has replaced its file.
        std::vector<std::string> command{"/proc/self/exe", std::string(kRunSupervised),
                                         std::to_string(::getpid())};
        command.insert(command.end(), agent_.program_arguments.begin(), agent_.program_arguments.end());
        auto started = base::ChildProcess::start(command,
                                                 {.input = "/dev/null",
                                                  .output = agent_.output.value_or("/dev/null"),
                                                  .errors = agent_.errors.value_or("/dev/null")},
                                                 environment_of(agent_));
        if (started) program_ = *std::move(started);
        write_state();
    }

    void wait(std::optional<Instant> deadline) {
        (void)base::wait_for_input(
            {end_signal_.get(), desktop_.descriptor(), program_ ? program_->descriptor() : -1}, deadline);
        const auto signalled = base::wait_for_input({end_signal_.get()}, base::monotonic_now());
        ending_ = (signalled && *signalled) || desktop_.over();
    }

    void end_program() {
        if (!program_) return;
        program_->signal(SIGTERM);
        (void)base::wait_for_input({program_->descriptor()}, base::monotonic_now() + kShutdownTimeout);
        if (!program_->exited()) program_->signal(SIGKILL);
        program_->wait();
    }

    void write_state() const {
        std::string state = fmt::format("{} = {{\n\tprogram = {}\n\tkeeper = {}\n", agent_.label,
                                        agent_.program_arguments.front(), ::getpid());
        state += program_ ? fmt::format("\tstate = running\n\tpid = {}\n}}\n", program_->id())
                          : "\tstate = not running\n}\n";
        if (!desktop_.exists()) state.insert(state.size() - 2, kNoDesktop);
        (void)base::store_file(files_.state, bytes_of(state));
    }

    const LaunchAgent& agent_;
    const AgentFiles& files_;
    const base::FileDescriptor end_signal_ = hold_end_signals();
    DesktopSession desktop_;
    std::optional<base::ChildProcess> program_;
    std::uint32_t failures_ = 0;
    bool ending_ = false;
};

}  // namespace

int run_supervised(pid_t keeper, std::span<const std::string> command) {
    ::prctl(PR_SET_PDEATHSIG, SIGTERM);
    if (::getppid() != keeper) return kCannotRun;  // the keeper has already exited
    std::vector<char*> arguments;
    for (const std::string& argument : command) arguments.push_back(const_cast<char*>(argument.c_str()));
    arguments.push_back(nullptr);
    ::execvp(arguments[0], arguments.data());
    return kCannotRun;
}

std::optional<base::FileLock> wait_for_agent_lock(const AgentFiles& files,
                                                  const std::function<bool()>& is_needed) {
    DesktopSession desktop;
    while (is_needed() && !desktop.over()) {
        auto lock = base::FileLock::acquire(files.lock, 0s);
        if (lock) return is_needed() ? std::optional(*std::move(lock)) : std::nullopt;
        (void)base::wait_for_input({desktop.descriptor()}, base::monotonic_now() + kPollInterval);
    }
    return std::nullopt;
}

void keep_agent(const LaunchAgent& agent, const AgentFiles& files, const std::function<void()>& started) {
    base::date_log_lines();
    Keeper(agent, files).run(started);
}

}  // namespace quillomar::platform
