#pragma once

#include <expected>
#include <istream>
#include <span>
#include <string>

namespace quillomar::host {

/// Runs the `auth-config` subcommand, which shows or changes how controllers are admitted with passwords, and
/// issues one-time codes. `arguments` are those after the subcommand. A new password is read from `input`.
/// Returns the line to print, or an error message for the user.
std::expected<std::string, std::string> run_auth_config(std::span<const std::string> arguments,
                                                        std::istream& input);

}  // namespace quillomar::host
