#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <string>

#include "base/stored_file.h"
#include "crypto/suite.h"
#include "transport/connect_error.h"

/// The destination of downloaded files on this computer.
namespace quillomar::client {

/// Returns the local name for a remote file, without path separators, invisible characters, and characters
/// that change the text direction. Fails if nothing is left, or if some system reserves the name for a
/// device.
std::expected<std::string, transport::ConnectError> sanitize_pull_basename(std::string_view name);

/// Creates the folder if it is missing. Fails if `folder/name` exists.
Outcome<transport::ConnectError> prepare_destination(const std::filesystem::path& folder,
                                                     const std::string& name);

/// Fails if the remaining part of a file would leave less than 128 MiB free.
Outcome<transport::ConnectError> preflight_destination_space(const std::filesystem::path& folder,
                                                             std::uint64_t missing_bytes);

/// The incomplete file of a download.
struct PartialFile {
    base::PendingFile file;
    std::uint64_t bytes = 0;       ///< size of the part that an interrupted download has left
    bool can_be_continued = true;  ///< false if the file system doesn't support locks or extended attributes
};

/// Opens `.NAME.part`, or `.NAME.2.part` and so on if the user has a file with that name. The dot keeps these
/// names apart from those of downloaded files, which never start with one. If an interrupted download of
/// `name` has left its partial file, continues it if the remote file still has this digest and size;
/// otherwise discards its content.
std::expected<PartialFile, base::IoError> open_partial_file(const std::filesystem::path& folder,
                                                            const std::string& name,
                                                            const crypto::Hash& sha256, std::uint64_t size);

/// Gives the file its final name. Fails if a file with that name exists. The file then belongs to the user,
/// even if it is renamed to the name of a partial file.
Outcome<base::IoError> complete_partial_file(PartialFile& partial);

/// Deletes the partial files in `folder` that no download has continued for a week.
void remove_old_partial_files(const std::filesystem::path& folder);

}  // namespace quillomar::client
