#pragma once

#include <sys/resource.h>

#include <csignal>

namespace quillomar::testing {

/// During its lifetime, files can be created and removed, but writing to them fails.
class ScopedFullDisk {
 public:
    ScopedFullDisk() {
        ::getrlimit(RLIMIT_FSIZE, &before_);
        const rlimit none{0, before_.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &none);
    }
    ~ScopedFullDisk() {
        ::setrlimit(RLIMIT_FSIZE, &before_);
        std::signal(SIGXFSZ, signal_before_);
    }
    ScopedFullDisk(const ScopedFullDisk&) = delete;
    ScopedFullDisk& operator=(const ScopedFullDisk&) = delete;

 private:
    void (*signal_before_)(int) = std::signal(SIGXFSZ, SIG_IGN);
    rlimit before_{};
};

}  // namespace quillomar::testing
