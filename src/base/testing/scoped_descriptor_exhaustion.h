#pragma once

#include <sys/resource.h>
#include <unistd.h>

namespace quillomar::testing {

/// During its lifetime, this process can't open any file or socket. Open ones continue to work.
class ScopedDescriptorExhaustion {
 public:
    ScopedDescriptorExhaustion() {
        const int lowest_free = ::dup(STDERR_FILENO);
        ::close(lowest_free);
        ::getrlimit(RLIMIT_NOFILE, &before_);
        const rlimit full{.rlim_cur = static_cast<rlim_t>(lowest_free), .rlim_max = before_.rlim_max};
        ::setrlimit(RLIMIT_NOFILE, &full);
    }
    ScopedDescriptorExhaustion(const ScopedDescriptorExhaustion&) = delete;
    ScopedDescriptorExhaustion& operator=(const ScopedDescriptorExhaustion&) = delete;
    ~ScopedDescriptorExhaustion() { ::setrlimit(RLIMIT_NOFILE, &before_); }

 private:
    rlimit before_{};
};

}  // namespace quillomar::testing
