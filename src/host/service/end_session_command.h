#pragma once

#include <span>
#include <string>

namespace quillomar::host {

/// Runs the `end-session` subcommand, which requests the daemon to end the session. Returns the exit status
/// of the process.
int run_end_session(std::span<const std::string> arguments);

}  // namespace quillomar::host
