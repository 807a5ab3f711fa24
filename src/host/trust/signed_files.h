#pragma once

#include <sys/types.h>

#include <expected>
#include <filesystem>
#include <string>

#include "base/io_error.h"

/// Stores documents that the account has signed for this host. They expire soon and are renewed every few
/// minutes. If the disk is full, the newest version is kept in memory, because otherwise the user could no
/// longer connect to free up space.
namespace quillomar::host {

/// Keeps the document in memory if it can't be written.
void store_signed_file(const std::filesystem::path& path, const std::string& text, mode_t mode);

std::expected<std::string, base::IoError> read_signed_file(const std::filesystem::path& path);

void remove_signed_file(const std::filesystem::path& path);

}  // namespace quillomar::host
