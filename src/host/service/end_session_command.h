#pragma once

#include <span>
#include <string>

namespace quillomar::host {

/// The `end-session` subcommand: asks the daemon to end the session, and gives the exit status of the
/// process.
int run_end_session(std::span<const std::string> arguments);

}  // namespace quillomar::host
