#pragma once

#include <openssl/err.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include "base/files.h"
#include "base/testing/eventually.h"

namespace quillomar::testing {

/// Makes the process wait for Qt's threads when it exits. After Qt has joined a thread, the thread may still
/// have to free memory, which the leak checker would report otherwise. Call this before Qt is used, so that
/// the process waits after Qt's global objects have been destroyed.
inline void wait_for_last_threads_at_exit() {
    static constexpr auto is_from_qt = [](const std::filesystem::directory_entry& thread) {
        const auto name = base::read_text_file(thread.path() / "comm", 100);
        const bool is_main = thread.path().filename() == std::to_string(::getpid());
        // Our own threads that are still running never end.
        return name && !is_main && !name->starts_with("quillomar-");
    };
    const auto wait = [] {
        std::ignore = eventually(
            "Qt's threads have ended",
            [] {
                return std::ranges::none_of(std::filesystem::directory_iterator("/proc/self/task"),
                                            is_from_qt);
            },
            10s);
    };
    // The system clears the thread-local variables of an ending thread in the order of their keys. If OpenSSL
    // is first used later, it may get its keys in an order in which it can't free the thread's last errors.
    ERR_clear_error();
    if (std::atexit(wait) != 0) std::abort();
}

}  // namespace quillomar::testing
