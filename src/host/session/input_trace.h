#pragma once

#include <fmt/format.h>

namespace quillomar::host {

/// Whether each input event leaves lines on standard error: with QUILLOMAR_INPUT_TRACE=1, and only where that
/// is a terminal. Decided once.
bool input_trace_enabled();

template <typename... Args>
void trace_input(fmt::format_string<Args...> line, Args&&... args) {
    if (!input_trace_enabled()) return;
    fmt::print(stderr, "    [stream-input] {}\n", fmt::format(line, std::forward<Args>(args)...));
}

}  // namespace quillomar::host
