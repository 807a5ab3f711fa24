#pragma once

#include <fmt/format.h>

#include <cstdio>
#include <string_view>

namespace quillomar::host {

/// One line for each stage of a session's beginning.
inline void log_stage(unsigned number, std::string_view text) {
    fmt::print("[{:02x}] {}\n", number, text);
    std::fflush(stdout);
}

}  // namespace quillomar::host
