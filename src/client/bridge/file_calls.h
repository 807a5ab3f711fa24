#pragma once

#include "base/result.h"
#include "client/bridge/file_records.h"

/// The files of the remote computer.
namespace quillomar::client::bridge {

std::expected<FileOpenInfo, ConnectErrorInfo> session_file_open(std::int64_t session_id);
/// One page of at most 64 entries; a negative limit asks for what lies in subfolders too.
std::expected<FileListPage, ConnectErrorInfo> session_file_list_directory(
    std::int64_t session_id, const std::string& root, const std::string& path, std::int32_t offset,
    std::int32_t limit, bool include_hidden);

/// Begins to fetch a file, and tells how it goes from then on: its last status stays.
FileTransferStartResult session_start_file_pull(std::int64_t session_id, const std::string& root,
                                                const std::string& remote_path,
                                                const std::string& destination_dir,
                                                const std::string& destination_basename,
                                                std::int64_t expected_size);
std::expected<FileTransferStatus, ConnectErrorInfo> session_file_transfer_status(std::int64_t transfer_id);
Outcome<ConnectErrorInfo> session_cancel_file_transfer(std::int64_t session_id, std::int64_t transfer_id);

}  // namespace quillomar::client::bridge
