#pragma once

#include <filesystem>
#include <iterator>

#include "base/testing/eventually.h"

namespace quillomar::testing {

/// Waits until all other threads have ended. After Qt has joined a thread, the thread may still have to free
/// OpenSSL's memory, which the leak checker would report otherwise.
inline void wait_for_last_threads() {
    std::ignore = eventually(
        "all other threads have ended",
        [] { return std::distance(begin(std::filesystem::directory_iterator("/proc/self/task")), {}) == 1; },
        1s);
}

}  // namespace quillomar::testing
