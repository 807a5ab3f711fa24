#pragma once

#include <sys/resource.h>
#include <unistd.h>

namespace quillomar::testing {

/// During its lifetime, this process can't open any file or socket. Open ones continue to work.
class NoDescriptorsLeft {
 public:
    NoDescriptorsLeft() {
        const int lowest_free = ::dup(STDERR_FILENO);
        ::close(lowest_free);
        ::getrlimit(RLIMIT_NOFILE, &before_);
        const rlimit full{.rlim_cur = static_cast<rlim_t>(lowest_free), .rlim_max = before_.rlim_max};
        ::setrlimit(RLIMIT_NOFILE, &full);
    }
    NoDescriptorsLeft(const NoDescriptorsLeft&) = delete;
    NoDescriptorsLeft& operator=(const NoDescriptorsLeft&) = delete;
    ~NoDescriptorsLeft() { ::setrlimit(RLIMIT_NOFILE, &before_); }

 private:
    rlimit before_{};
};

}  // namespace quillomar::testing
