#pragma once

#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "host/files/dispatch_error.h"

/// Checks the file names in a controller's requests. Permits only names that are valid on all platforms.
namespace quillomar::host {

Outcome<FileDispatchError> validate_file_name(std::string_view name);

/// Splits a path below the shared folder into names. Returns an empty list for the folder itself.
std::expected<std::vector<std::string>, FileDispatchError> sanitize_relative_path(std::string_view path);

/// Returns the name for a new file, without misleading characters, and without dots and spaces at both ends.
std::expected<std::string, FileDispatchError> sanitize_file_name(std::string_view name);

}  // namespace quillomar::host
