#pragma once

#include <string>

namespace quillomar::platform {

/// Returns the path of the program that starts, stops and describes the current user's agents. This is the
/// system's own one if it exists, or otherwise the one that is installed with this program.
std::string launchctl_program();

}  // namespace quillomar::platform
