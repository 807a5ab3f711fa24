#pragma once

#include <string>

namespace quillomar::platform {

/// The program that starts, ends and describes the agents of the person who is logged in. The system's own,
/// if there is one; else the one that comes with this program.
std::string launchctl_program();

}  // namespace quillomar::platform
