#pragma once

#include <filesystem>

namespace quillomar::base {

/// Returns the path of the running program, even if an update has replaced the file in the meantime. Returns
/// an empty path if it is unknown.
std::filesystem::path executable_path();

}  // namespace quillomar::base
