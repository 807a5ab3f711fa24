#pragma once

#include <span>
#include <string>

namespace quillomar::pop {

/// Executes the command and returns the exit code of the process.
int run_command_line(std::span<const std::string> arguments);

}  // namespace quillomar::pop
