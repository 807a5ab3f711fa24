#pragma once

#include <fmt/format.h>

namespace quillomar::host {

/// Returns true if input events are logged: QUILLOMAR_INPUT_TRACE is 1, and stderr is a terminal. Checks this
/// only once.
bool input_trace_enabled();

/// Logs an input event if input_trace_enabled() returns true.
template <typename... Args>
void trace_input(fmt::format_string<Args...> line, Args&&... args) {
    if (!input_trace_enabled()) return;
    fmt::print(stderr, "    [stream-input] {}\n", fmt::format(line, std::forward<Args>(args)...));
}

}  // namespace quillomar::host
