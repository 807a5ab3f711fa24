#pragma once

#include <sys/types.h>

#include <filesystem>
#include <string>

#include "base/bytes.h"
#include "base/file_descriptor.h"
#include "base/io_error.h"
#include "base/result.h"

namespace quillomar::base {

/// Opens a file with the flags of open(2). A symbolic link at its final name is followed unless O_NOFOLLOW
/// says otherwise; then it gives FilesystemLoop.
std::expected<FileDescriptor, IoError> open_file(const std::filesystem::path& path, int flags,
                                                 mode_t mode = 0);

/// The whole file; one that holds more than `limit` bytes gives FileTooLarge.
std::expected<Bytes, IoError> read_file(const std::filesystem::path& path, std::size_t limit);
std::expected<Bytes, IoError> read_file(const FileDescriptor& file, std::size_t limit);
/// The same for a text; bytes that are not UTF-8 give InvalidData.
std::expected<std::string, IoError> read_text_file(const std::filesystem::path& path, std::size_t limit);

Outcome<IoError> write_all(const FileDescriptor& file, ByteView bytes);
/// Returns once what was written is on the disk.
Outcome<IoError> flush_to_disk(const FileDescriptor& file);
/// Makes a new, renamed or removed name in this folder outlive a crash.
Outcome<IoError> flush_folder(const std::filesystem::path& folder);

/// Whether this very file still has that name; false too when one can't tell.
bool is_at(const FileDescriptor& file, const std::filesystem::path& path);

/// Creates the folder and what is missing above it. `mode` is that of the new ones, before the umask: nobody
/// else enters a folder in which the programs keep their state.
Outcome<IoError> create_folders(const std::filesystem::path& folder, mode_t mode = 0700);

/// The folder that a path lies in: "." for a bare name.
std::filesystem::path folder_of(const std::filesystem::path& path);

}  // namespace quillomar::base
