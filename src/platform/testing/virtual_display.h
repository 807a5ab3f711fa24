#pragma once

#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <stdexcept>
#include <string>

#include "base/testing/environment.h"

namespace quillomar::testing {

/// An X server without a screen, for the length of one test; DISPLAY names it.
class VirtualDisplay {
 public:
    explicit VirtualDisplay(const std::string& screen = "640x480x24") {
        int pipe[2];
        if (::pipe2(pipe, 0) != 0) throw std::runtime_error("no pipe");
        server_ = ::fork();
        if (server_ == 0) {
            ::prctl(PR_SET_PDEATHSIG, SIGKILL);
            sigset_t none;  // what the test's process holds back must end the server all the same
            ::sigemptyset(&none);
            ::sigprocmask(SIG_SETMASK, &none, nullptr);
            ::close(pipe[0]);
            const int silence = ::open("/dev/null", O_WRONLY);
            ::dup2(silence, STDERR_FILENO);
            // The lowest free number would soon be another test's, and from a network of its own a server
            // takes over the socket of one that it can't see.
            const std::string name = ":" + std::to_string(::getpid());
            ::execlp("Xvfb", "Xvfb", name.c_str(), "-displayfd", std::to_string(pipe[1]).c_str(), "-screen",
                     "0", screen.c_str(), "-nolisten", "tcp", "-noreset", nullptr);
            ::_exit(127);
        }
        ::signal(SIGPIPE, SIG_IGN);  // as in the daemon, which outlives its X server
        ::close(pipe[1]);
        std::string number;  // a line, once the server is ready
        for (char next; ::read(pipe[0], &next, 1) == 1 && next != '\n';) number += next;
        ::close(pipe[0]);
        if (number.empty()) throw std::runtime_error("Xvfb doesn't start");
        environment_.set("DISPLAY", ":" + number);
    }
    ~VirtualDisplay() { end(); }

    /// Takes the server away; DISPLAY is unset then.
    void end() {
        if (server_ <= 0) return;
        environment_.unset("DISPLAY");
        ::kill(server_, SIGTERM);
        ::waitpid(server_, nullptr, 0);
        server_ = 0;
    }

 private:
    pid_t server_ = 0;
    ScopedEnvironment environment_;
};

}  // namespace quillomar::testing
