#pragma once

#include "client/bridge/connect_records.h"

/// The files of the remote computer, as the user interface sees them.
namespace quillomar::client::bridge {

struct FileOpenInfo {
    bool list_granted = false;
    bool read_granted = false;
    bool write_granted = false;
    std::int32_t jobs = 0;          ///< number of simultaneous transfers
    std::int64_t file_bytes = 0;    ///< maximum size of a file
    std::int64_t queued_bytes = 0;  ///< maximum size of all running transfers together
    JSON_RECORD(FileOpenInfo, list_granted, read_granted, write_granted, jobs, file_bytes, queued_bytes)
};
struct FileOpenUiResult {
    std::optional<FileOpenInfo> info = {};
    std::optional<ConnectErrorInfo> error = {};
    JSON_RECORD(FileOpenUiResult, info, error)
};
enum class FileEntryKindDto : std::int32_t { File, Directory, Symlink, Drive };
JSON_ENUM(FileEntryKindDto)
/// A file or folder. `modified` is in seconds since the Unix epoch. `flag` is always false.
struct FileEntryInfo {
    std::string name;
    std::string path;
    FileEntryKindDto kind{};
    std::int64_t size_bytes = 0;
    std::int64_t modified = 0;
    bool flag = false;
    bool read_only = false;
    JSON_RECORD(FileEntryInfo, name, path, kind, size_bytes, modified, flag, read_only)
};
struct FileListPage {
    std::string root;
    std::string path;
    std::vector<FileEntryInfo> entries;
    std::int32_t next_offset = 0;  ///< 0 on the last page
    JSON_RECORD(FileListPage, root, path, entries, next_offset)
};
struct FileListUiResult {
    std::optional<FileListPage> page = {};
    std::optional<ConnectErrorInfo> error = {};
    JSON_RECORD(FileListUiResult, page, error)
};
enum class FileTransferStateDto : std::int32_t { Queued, Running, Cancelling, Completed, Failed, Cancelled };
JSON_ENUM(FileTransferStateDto)
struct FileTransferStatus {
    std::int64_t transfer_id = 0;
    std::int64_t session_id = 0;
    FileTransferStateDto state{};
    std::int64_t bytes_done = 0;
    std::int64_t total_bytes = 0;
    std::int64_t started_at_ms = 0;
    std::int64_t updated_at_ms = 0;
    std::optional<std::string> local_path = {};
    std::optional<std::string> sha256_hex = {};
    std::optional<ConnectErrorInfo> error = {};
    JSON_RECORD(FileTransferStatus, transfer_id, session_id, state, bytes_done, total_bytes, started_at_ms,
                updated_at_ms, local_path, sha256_hex, error)
};
struct FileTransferStatusResult {
    std::optional<FileTransferStatus> status = {};
    std::optional<ConnectErrorInfo> error = {};
    JSON_RECORD(FileTransferStatusResult, status, error)
};
struct FileTransferStartResult {
    std::int64_t transfer_id = 0;
    std::optional<FileTransferStatus> status = {};
    std::optional<ConnectErrorInfo> error = {};
    JSON_RECORD(FileTransferStartResult, transfer_id, status, error)
};

}  // namespace quillomar::client::bridge
