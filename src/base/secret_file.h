#pragma once

#include <filesystem>
#include <string_view>

#include "base/file_descriptor.h"
#include "base/io_error.h"
#include "base/result.h"

namespace quillomar::base {

/// Creates a file that only its owner can access, and opens it for writing. Returns AlreadyExists if there is
/// any file. If the file system doesn't support permissions, returns an error and leaves no file behind.
std::expected<FileDescriptor, IoError> create_new_secret_file(const std::filesystem::path& path);

/// Restricts the permissions of a secret file to its owner. Call it whenever the file is read. If that fails,
/// the file is used anyway, and a warning is logged once per file. `label` names the kind of secret, such as
/// "identity key".
void repair_secret_file_on_load(const std::filesystem::path& path, std::string_view label);

}  // namespace quillomar::base
