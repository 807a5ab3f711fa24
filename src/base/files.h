#pragma once

#include <sys/types.h>

#include <filesystem>
#include <string>

#include "base/bytes.h"
#include "base/file_descriptor.h"
#include "base/io_error.h"
#include "base/result.h"

namespace quillomar::base {

/// Opens a file with the flags of open(2). Follows a symbolic link at the end of the path, unless O_NOFOLLOW
/// is set; the error is FilesystemLoop in that case.
std::expected<FileDescriptor, IoError> open_file(const std::filesystem::path& path, int flags,
                                                 mode_t mode = 0);

/// Returns the contents of the file, or the error FileTooLarge if they exceed `limit` bytes.
std::expected<Bytes, IoError> read_file(const std::filesystem::path& path, std::size_t limit);
std::expected<Bytes, IoError> read_file(const FileDescriptor& file, std::size_t limit);
/// Like read_file(), but returns the error InvalidData if the contents aren't valid UTF-8.
std::expected<std::string, IoError> read_text_file(const std::filesystem::path& path, std::size_t limit);

Outcome<IoError> write_all(const FileDescriptor& file, ByteView bytes);
/// Blocks until the written data is on the disk.
Outcome<IoError> flush_to_disk(const FileDescriptor& file);
/// Blocks until new, renamed and removed names in this folder are on the disk.
Outcome<IoError> flush_folder(const std::filesystem::path& folder);

/// Returns true if this path still refers to this file. Returns false if that is unknown.
bool is_at(const FileDescriptor& file, const std::filesystem::path& path);

/// Creates the folder and its missing parents. `mode` applies before the umask. By default, other users can't
/// access the new folders, because they may contain the programs' state.
Outcome<IoError> create_folders(const std::filesystem::path& folder, mode_t mode = 0700);

/// Returns the path's folder, or "." for a name without a folder.
std::filesystem::path folder_of(const std::filesystem::path& path);

}  // namespace quillomar::base
