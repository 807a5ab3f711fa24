#pragma once

#include <sys/types.h>

#include <expected>
#include <filesystem>
#include <string>

#include "base/io_error.h"

/// Files with what the account has signed for this host. It renews that every few minutes, and what is older
/// soon expires: so the newest counts also while the disk is full, or nobody could get in any more to make
/// room.
namespace quillomar::host {

/// What can't be written is kept in memory.
void store_signed_file(const std::filesystem::path& path, const std::string& text, mode_t mode);

std::expected<std::string, base::IoError> read_signed_file(const std::filesystem::path& path);

void remove_signed_file(const std::filesystem::path& path);

}  // namespace quillomar::host
