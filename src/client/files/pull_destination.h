#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <string>

#include "base/stored_file.h"
#include "transport/connect_error.h"

/// Where a pulled file goes on this computer.
namespace quillomar::client {

/// The name that a file gets here, whatever it is called at the host: without what separates folders, can't
/// be seen or turns the text around. Fails when nothing is left, or some system keeps the name for a device.
std::expected<std::string, transport::ConnectError> sanitize_pull_basename(std::string_view name);

/// Creates the file that takes in the data: `NAME.part`, or with a number when that is somebody else's. Fails
/// when `folder/name` is taken.
std::expected<base::PendingFile, transport::ConnectError> create_partial_file(
    const std::filesystem::path& folder, const std::string& name);

/// Fails when the file would leave less than 128 MiB on the disk.
Outcome<transport::ConnectError> preflight_destination_space(const std::filesystem::path& folder,
                                                             std::uint64_t file_size);

}  // namespace quillomar::client
