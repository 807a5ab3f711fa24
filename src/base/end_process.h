#pragma once

#include <string_view>

namespace quillomar::base {

/// Prints the reason to standard error and aborts the process. For broken invariants.
[[noreturn]] void end_process(std::string_view line);

}  // namespace quillomar::base
