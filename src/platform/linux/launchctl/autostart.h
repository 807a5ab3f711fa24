#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/io_error.h"
#include "base/result.h"

/// Manages the commands that the desktop runs when the user logs in. Each is stored in a file in the home
/// folder.
namespace quillomar::platform {

Outcome<base::IoError> run_at_login(const std::string& label, const std::vector<std::string>& command);
void forget_at_login(const std::string& label);
bool runs_at_login(const std::string& label);

}  // namespace quillomar::platform
