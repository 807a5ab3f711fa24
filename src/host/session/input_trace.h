#pragma once

#include <fmt/format.h>

#include "host/daemon/configuration.h"

namespace quillomar::host {

/// Tells of an input event, where that is wanted.
template <typename... Args>
void trace_input(fmt::format_string<Args...> line, Args&&... args) {
    if (!input_trace_enabled()) return;
    fmt::print(stderr, "    [stream-input] {}\n", fmt::format(line, std::forward<Args>(args)...));
}

}  // namespace quillomar::host
