/*
 * Starts programs with posix_spawnp() and collects their exit status. start() gathers redirections
 * and signal settings in a Preparation, spawns the program and then opens a descriptor for its
 * end. exited() and wait() share `status_`: the system hands out the status once, so the first
 * call that gets it stores it for later ones.
 */
#include "base/child_process.h"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/open_file_limit.h"
#include "base/result.h"
#include "base/system_call.h"

namespace quillomar::base {
namespace {

// The result points into `texts`, which must outlive it unchanged. The null pointer marks the end
// of the list for posix_spawnp().
std::vector<char*> pointers_to(const std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    pointers.reserve(texts.size() + 1);
    for (const std::string& text : texts) pointers.push_back(const_cast<char*>(text.c_str()));
    pointers.push_back(nullptr);
    return pointers;
}

/// Settings for posix_spawn().
class Preparation {
 public:
    Preparation() {
        posix_spawn_file_actions_init(&files);
        posix_spawnattr_init(&attributes);
        sigset_t none, all;
        sigemptyset(&none);
        sigfillset(&all);
        posix_spawnattr_setsigmask(&attributes, &none);
        posix_spawnattr_setsigdefault(&attributes, &all);
        // Without these flags, posix_spawnp() ignores both signal sets.
        posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    }
    Preparation(const Preparation&) = delete;
    Preparation& operator=(const Preparation&) = delete;
    ~Preparation() {
        posix_spawn_file_actions_destroy(&files);
        posix_spawnattr_destroy(&attributes);
    }

    // Without a file, the program inherits the stream. The mode matters just for files that
    // O_CREAT creates.
    void open(int stream, const std::optional<std::filesystem::path>& file, int flags) {
        if (file) posix_spawn_file_actions_addopen(&files, stream, file->c_str(), flags, 0666);
    }

    posix_spawn_file_actions_t files;
    posix_spawnattr_t attributes;
};

}  // namespace

// `raw` packs both kinds of result: on Linux, exit code 3 is 0x300 and signal 9 is 9.
std::optional<int> ExitStatus::code() const {
    return WIFEXITED(raw) ? std::optional(WEXITSTATUS(raw)) : std::nullopt;
}

std::string ExitStatus::text() const {
    return code() ? "exit status: " + std::to_string(*code()) : "signal: " + std::to_string(WTERMSIG(raw));
}

std::expected<ChildProcess, IoError> ChildProcess::start(
    const std::vector<std::string>& command, const ChildStreams& streams,
    const std::optional<std::vector<std::string>>& environment) {
    Preparation before;
    before.open(STDIN_FILENO, streams.input, O_RDONLY);
    before.open(STDOUT_FILENO, streams.output, O_WRONLY | O_CREAT | O_APPEND);
    before.open(STDERR_FILENO, streams.errors, O_WRONLY | O_CREAT | O_APPEND);
    ChildProcess child;
    FileDescriptor written_end;
    if (streams.pipe_output) {
        int pipe[2];
        // O_CLOEXEC keeps other programs from inheriting the write end; while one held it, a
        // reader of the output would see no end.
        if (::pipe2(pipe, O_CLOEXEC) != 0) return fail(IoError::last());
        child.output_.reset(pipe[0]);
        written_end.reset(pipe[1]);
        // File actions run in the order in which they were added, so the pipe takes precedence
        // over `streams.output`.
        posix_spawn_file_actions_adddup2(&before.files, pipe[1], STDOUT_FILENO);
    }
    const std::vector<char*> arguments = pointers_to(command);
    const auto variables = environment ? pointers_to(*environment) : std::vector<char*>();
    // An empty `environment` still yields the final null pointer, so the program then starts with
    // no variables.
    const int error = ::posix_spawnp(&child.id_, arguments[0], &before.files, &before.attributes,
                                     arguments.data(), environment ? variables.data() : environ);
    // posix_spawnp() returns the error number instead of setting errno.
    if (error != 0) return fail(IoError::os(error));
    restore_open_file_limit(child.id_);
    child.ended_.reset(static_cast<int>(::syscall(SYS_pidfd_open, child.id_, 0)));
    return child;
}

std::optional<ExitStatus> ChildProcess::exited() {
    int raw = 0;
    // With WNOHANG, waitpid() returns 0 while the program is running, which leaves `status_`
    // empty.
    if (!status_ && ::waitpid(id_, &raw, WNOHANG) == id_) status_ = ExitStatus{raw};
    return status_;
}

ExitStatus ChildProcess::wait() {
    int raw = 0;
    if (!status_ && retry_interrupted([&] { return ::waitpid(id_, &raw, 0); })) status_ = ExitStatus{raw};
    return status_.value_or(ExitStatus{-1});
}

void ChildProcess::signal(int number) const {
    // Once the status has been collected, the system may give the id to another process, which
    // must not get the signal.
    if (!status_) ::kill(id_, number);
}

}  // namespace quillomar::base
