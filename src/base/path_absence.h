#pragma once

#include <expected>
#include <filesystem>
#include <string>

namespace quillomar::base {

/// Returns true if nothing exists at the path, and false if something does. Returns an error if that can't be
/// determined, for example because of a dangling link or a missing volume. The caller must not create the
/// file in this case.
std::expected<bool, std::string> check_path_absent(const std::filesystem::path& path);

}  // namespace quillomar::base
