#pragma once

#include <filesystem>
#include <string_view>

#include "base/file_descriptor.h"
#include "base/io_error.h"
#include "base/result.h"

namespace quillomar::base {

/// Creates a file that only its owner may read and write, open for writing. Fails with AlreadyExists when
/// anything is there, and leaves no file behind where the file system keeps no permissions.
std::expected<FileDescriptor, IoError> create_new_secret_file(const std::filesystem::path& path);

/// Takes a secret file away from everybody but its owner, whenever it is read. Where that fails, the file is
/// used all the same, and a warning says so once for each file. `label` names the kind of secret: "identity
/// key".
void repair_secret_file_on_load(const std::filesystem::path& path, std::string_view label);

}  // namespace quillomar::base
