#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "host/desktop/create_backend.h"

namespace quillomar::host {

/// What follows the program's name, or a subcommand's.
using Arguments = std::span<const std::string>;

/// Runs the subcommand that the first argument names and returns the process's exit status: 0 for success, 1
/// when it failed, 2 for wrong usage and for what this build doesn't offer.
int run_command_line(Arguments arguments);

/// Those that neither begin with "--" nor are the value of an option.
std::vector<std::string_view> positional_args(Arguments arguments);
/// The desktop that `--real` or `--backend` asks for: the first of them that names one.
BackendKind parse_backend_kind(Arguments arguments);

}  // namespace quillomar::host
