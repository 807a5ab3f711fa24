#pragma once

#include <filesystem>
#include <string_view>

namespace quillomar::base {

/// Appends to a debug file in a folder that others can write to, such as /tmp. Creates the file with
/// permissions for its owner only. Doesn't touch links and files of other users. Ignores errors.
void append_to_debug_file(const std::filesystem::path& path, std::string_view text);

}  // namespace quillomar::base
