#pragma once

#include <filesystem>
#include <iterator>

#include "base/testing/patience.h"

namespace quillomar::testing {

/// Before a process ends: a thread that Qt has seen off may still have to give back what OpenSSL keeps for
/// it. Without that the leak checker would find it.
inline void see_last_threads_off() {
    std::ignore = comes_true(
        "only one thread",
        [] { return std::distance(begin(std::filesystem::directory_iterator("/proc/self/task")), {}) == 1; },
        1s);
}

}  // namespace quillomar::testing
