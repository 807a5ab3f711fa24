#pragma once

#include <expected>
#include <istream>
#include <span>
#include <string>

namespace quillomar::host {

/// The `auth-config` subcommand: shows or sets how passwords admit controllers, and issues one-time codes.
/// Takes the arguments after it and the input from which a new password is read; gives the line to print, or
/// an error text.
std::expected<std::string, std::string> run_auth_config(std::span<const std::string> arguments,
                                                        std::istream& input);

}  // namespace quillomar::host
