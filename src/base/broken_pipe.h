#pragma once

#include <csignal>

namespace quillomar::base {

/// During its lifetime, writing to a closed connection on this thread returns an error instead of raising
/// SIGPIPE. Needed for libraries that write to sockets; our own sockets never raise the signal.
class ScopedSigpipeBlock {
 public:
    ScopedSigpipeBlock() {
        sigemptyset(&pipe_);
        sigaddset(&pipe_, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &pipe_, &before_);
    }
    ScopedSigpipeBlock(const ScopedSigpipeBlock&) = delete;
    ScopedSigpipeBlock& operator=(const ScopedSigpipeBlock&) = delete;
    ~ScopedSigpipeBlock() {
        const timespec at_once{};
        while (sigtimedwait(&pipe_, nullptr, &at_once) == SIGPIPE) {
        }
        pthread_sigmask(SIG_SETMASK, &before_, nullptr);
    }

 private:
    sigset_t pipe_{}, before_{};
};

}  // namespace quillomar::base
