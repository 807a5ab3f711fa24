#pragma once

#include <sys/resource.h>
#include <unistd.h>

namespace quillomar::testing {

/// Nothing can be opened in this process while it lives. What is open goes on.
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
