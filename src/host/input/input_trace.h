#pragma once

#include <fmt/format.h>

namespace quillomar::host {

/// Whether the log tells each input event: QUILLOMAR_INPUT_TRACE is 1 and someone watches. Read once.
bool input_trace_enabled();

/// Tells of an input event, where that is wanted.
template <typename... Args>
void trace_input(fmt::format_string<Args...> line, Args&&... args) {
    if (!input_trace_enabled()) return;
    fmt::print(stderr, "    [stream-input] {}\n", fmt::format(line, std::forward<Args>(args)...));
}

}  // namespace quillomar::host
