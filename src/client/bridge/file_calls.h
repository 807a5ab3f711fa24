#pragma once

#include "base/result.h"
#include "client/bridge/file_records.h"

/// Access to the files of the remote computer.
namespace quillomar::client::bridge {

std::expected<FileOpenInfo, ConnectErrorInfo> session_file_open(std::int64_t session_id);
/// Returns one page of up to 64 entries. A negative limit also lists the contents of subfolders.
std::expected<FileListPage, ConnectErrorInfo> session_file_list_directory(
    std::int64_t session_id, const std::string& root, const std::string& path, std::int32_t offset,
    std::int32_t limit, bool include_hidden);

/// Starts to download a file. session_file_transfer_status() returns its progress, and its final status
/// afterwards.
FileTransferStartResult session_start_file_pull(std::int64_t session_id, const std::string& root,
                                                const std::string& remote_path,
                                                const std::string& destination_dir,
                                                const std::string& destination_basename,
                                                std::int64_t expected_size);
std::expected<FileTransferStatus, ConnectErrorInfo> session_file_transfer_status(std::int64_t transfer_id);
Outcome<ConnectErrorInfo> session_cancel_file_transfer(std::int64_t session_id, std::int64_t transfer_id);

}  // namespace quillomar::client::bridge
