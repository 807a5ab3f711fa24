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

/// Runs an X server with a virtual screen until it is destroyed. Sets DISPLAY to its address.
class VirtualDisplay {
 public:
    explicit VirtualDisplay(const std::string& screen = "640x480x24") {
        int pipe[2];
        if (::pipe2(pipe, 0) != 0) throw std::runtime_error("no pipe");
        server_ = ::fork();
        if (server_ == 0) {
            ::prctl(PR_SET_PDEATHSIG, SIGKILL);
            // Unblock all signals. The test's process may block those that must stop the server.
            sigset_t none;
            ::sigemptyset(&none);
            ::sigprocmask(SIG_SETMASK, &none, nullptr);
            ::close(pipe[0]);
            const int silence = ::open("/dev/null", O_WRONLY);
            ::dup2(silence, STDERR_FILENO);
            // Uses an explicit display number. The lowest free one could also be chosen by another test, and
            // in a separate network namespace, the server would take over the socket of a server that it
            // can't see.
            const std::string name = ":" + std::to_string(::getpid());
            ::execlp("Xvfb", "Xvfb", name.c_str(), "-displayfd", std::to_string(pipe[1]).c_str(), "-screen",
                     "0", screen.c_str(), "-nolisten", "tcp", "-noreset", nullptr);
            ::_exit(127);
        }
        ::signal(SIGPIPE, SIG_IGN);  // as in the daemon, which must survive its X server
        ::close(pipe[1]);
        std::string number;  // printed as a line when the server is ready
        for (char next; ::read(pipe[0], &next, 1) == 1 && next != '\n';) number += next;
        ::close(pipe[0]);
        if (number.empty()) throw std::runtime_error("Xvfb doesn't start");
        environment_.set("DISPLAY", ":" + number);
    }
    ~VirtualDisplay() { end(); }

    /// Stops the server and unsets DISPLAY.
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
