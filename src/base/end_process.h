#pragma once

#include <string_view>

namespace quillomar::base {

/// Ends the process because of a broken invariant, which the line on standard error names.
[[noreturn]] void end_process(std::string_view line);

}  // namespace quillomar::base
