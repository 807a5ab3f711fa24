#pragma once

#include <filesystem>

namespace quillomar::base {

/// Where this program lies, also when an update has replaced its file since it was started. Empty when the
/// system doesn't tell.
std::filesystem::path own_program();

}  // namespace quillomar::base
