#include "base/open_file_limit.h"

#include <sys/resource.h>

#include <atomic>

namespace quillomar::base {
namespace {

std::atomic<rlim_t> original_limit = 0;  // zero until it is raised

}  // namespace

void raise_open_file_limit() {
    rlimit limit;
    if (::getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur == limit.rlim_max) return;
    original_limit = limit.rlim_cur;
    limit.rlim_cur = limit.rlim_max;
    ::setrlimit(RLIMIT_NOFILE, &limit);
}

void restore_open_file_limit(pid_t process) {
    const rlim_t original = original_limit;
    rlimit limit;
    if (original == 0 || ::prlimit(process, RLIMIT_NOFILE, nullptr, &limit) != 0) return;
    limit.rlim_cur = original;
    ::prlimit(process, RLIMIT_NOFILE, &limit, nullptr);
}

}  // namespace quillomar::base
