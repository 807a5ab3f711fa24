#pragma once

#include <csignal>

namespace quillomar::base {

/// While it lives, writing to a closed connection is an error for this thread and no signal that ends the
/// process. For libraries that write by themselves; our own sockets never raise it.
class BrokenPipeIsNoSignal {
 public:
    BrokenPipeIsNoSignal() {
        sigemptyset(&pipe_);
        sigaddset(&pipe_, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &pipe_, &before_);
    }
    BrokenPipeIsNoSignal(const BrokenPipeIsNoSignal&) = delete;
    BrokenPipeIsNoSignal& operator=(const BrokenPipeIsNoSignal&) = delete;
    ~BrokenPipeIsNoSignal() {
        const timespec at_once{};
        while (sigtimedwait(&pipe_, nullptr, &at_once) == SIGPIPE) {
        }
        pthread_sigmask(SIG_SETMASK, &before_, nullptr);
    }

 private:
    sigset_t pipe_{}, before_{};
};

}  // namespace quillomar::base
