#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "host/desktop/create_backend.h"

namespace quillomar::host {

/// The arguments after the program's name or after a subcommand.
using Arguments = std::span<const std::string>;

/// Runs the subcommand that the first argument names. Returns the exit status of the process: 0 for success,
/// 1 for failure, 2 for wrong usage or a feature that this build doesn't have.
int run_command_line(Arguments arguments);

/// Returns the arguments that are neither options nor values of options.
std::vector<std::string_view> positional_args(Arguments arguments);
/// Returns the desktop that the first valid `--real` or `--backend` option selects.
BackendKind parse_backend_kind(Arguments arguments);

}  // namespace quillomar::host
