#pragma once

#include <expected>
#include <filesystem>
#include <string>

namespace quillomar::base {

/// Tells a path where nothing is (true) from one where something is (false). A dangling link, a missing
/// volume or any other reason why nobody can know is an error, and the caller then creates nothing.
std::expected<bool, std::string> check_path_absent(const std::filesystem::path& path);

}  // namespace quillomar::base
