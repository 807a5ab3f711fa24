#pragma once

#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "host/files/dispatch_error.h"

/// Which names a controller may use below a shared folder: plain ones, which every platform takes for a name.
namespace quillomar::host {

Outcome<FileDispatchError> validate_file_name(std::string_view name);

/// The names on the way from the shared folder to what the path asks for; none for the folder itself.
std::expected<std::vector<std::string>, FileDispatchError> sanitize_relative_path(std::string_view path);

/// The name for a new file: without what could mislead a reader, and without dots and spaces around it.
std::expected<std::string, FileDispatchError> sanitize_file_name(std::string_view name);

}  // namespace quillomar::host
