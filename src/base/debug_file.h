#pragma once

#include <filesystem>
#include <string_view>

namespace quillomar::base {

/// Appends to a debug file in a folder that others can write to, such as /tmp. When it is missing, creates it
/// for its owner alone; leaves anything alone that is a link or somebody else's. Failures are ignored.
void append_to_debug_file(const std::filesystem::path& path, std::string_view text);

}  // namespace quillomar::base
