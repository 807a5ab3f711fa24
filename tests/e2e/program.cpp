#include "program.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <time.h>

#include <csignal>
#include <stdexcept>

#include "base/child_process.h"

namespace quillomar::e2e {
namespace {

struct Pipe {
    Pipe() {
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0) throw std::runtime_error("can't create a pipe");
        read.reset(ends[0]);
        write.reset(ends[1]);
    }
    base::FileDescriptor read, write;
};

}  // namespace

std::string value_after(std::string_view name, std::string_view line) {
    const std::size_t found = line.find(name);
    if (found == std::string_view::npos) return "";
    const std::string_view rest = line.substr(found + name.size());
    return std::string(rest.substr(0, rest.find(' ')));
}

Duration processor_time(pid_t process) {
    clockid_t clock = 0;
    timespec time{};
    if (::clock_getcpuclockid(process, &clock) != 0) return {};
    ::clock_gettime(clock, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

Program::Program(const std::vector<std::string>& command) : name_(command.front()) {
    std::vector<char*> arguments;
    arguments.reserve(command.size() + 1);
    for (const std::string& argument : command) arguments.push_back(const_cast<char*>(argument.c_str()));
    arguments.push_back(nullptr);
    std::signal(SIGPIPE, SIG_IGN);  // send_line() handles the error instead
    Pipe to_program, from_program;
    id_ = ::fork();
    if (id_ == 0) {
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);
        ::dup2(to_program.read.get(), STDIN_FILENO);
        ::dup2(from_program.write.get(), STDOUT_FILENO);
        ::dup2(from_program.write.get(), STDERR_FILENO);
        ::execvp(arguments[0], arguments.data());
        ::_exit(127);
    }
    if (id_ < 0) throw std::runtime_error("can't start the program");
    input_ = std::move(to_program.write);
    output_ = std::move(from_program.read);
    listener_ = base::Thread::start("listener", [this] { listen(); }).value();
}

Program::~Program() {
    if (id_ <= 0) return;
    ::kill(id_, SIGTERM);
    wait(SIGTERM);
}

void Program::send_line(const std::string& line) const {
    const std::string text = line + "\n";
    if (::write(input_.get(), text.data(), text.size()) != static_cast<ssize_t>(text.size())) {
        throw std::runtime_error("can't write to the program's standard input");
    }
}

std::optional<std::string> Program::next_line(Duration timeout) { return line_with("", timeout); }

std::optional<std::string> Program::line_with(std::string_view text, Duration timeout) {
    std::optional<std::string> found;
    collected_.wait_until(base::monotonic_now() + timeout, [&](Output& collected) {
        while (!found && !collected.unread.empty()) {
            if (collected.unread.front().find(text) != std::string::npos)
                found = std::move(collected.unread.front());
            collected.unread.pop_front();
        }
        return found || collected.ended;
    });
    return found;
}

std::string Program::transcript() const {
    return collected_.read([](const Output& collected) { return collected.transcript; });
}

void Program::kill() {
    ::kill(id_, SIGKILL);
    wait(SIGKILL);
}

void Program::finish() {
    input_.reset();
    wait();
}

void Program::listen() {
    std::string line;
    char bytes[4096];
    for (ssize_t size; (size = ::read(output_.get(), bytes, sizeof bytes)) > 0;) {
        collected_.change([&](Output& collected) {
            collected.transcript.append(bytes, static_cast<std::size_t>(size));
            for (ssize_t i = 0; i < size; ++i) {
                if (bytes[i] != '\n') {
                    line += bytes[i];
                } else {
                    collected.unread.push_back(std::exchange(line, {}));
                }
            }
        });
    }
    collected_.change([](Output& collected) { collected.ended = true; });
}

void Program::wait(int sent_signal) {
    base::ExitStatus status{0};
    ::waitpid(id_, &status.raw, 0);
    if (!status.success() && status.raw != sent_signal)
        fmt::print(stderr, "{} has ended with {}\n", name_, status.text());
    id_ = 0;
    listener_.join();
}

}  // namespace quillomar::e2e
