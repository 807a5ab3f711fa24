#pragma once

#include "client/files/file_transfers.h"

namespace quillomar::client {

/// Requests information about the host's shared files. Each call blocks until the host has answered, and
/// needs a transfer id that this process hasn't used before. Cheap to copy. Thread-safe.
class FileChannelClient {
 public:
    explicit FileChannelClient(std::shared_ptr<FileTransfers> transfers) : transfers_(std::move(transfers)) {}

    /// Returns what the host permits, and how many files it sends at the same time.
    std::expected<protocol::FileOpen, transport::ConnectError> open_file_channel(
        std::uint64_t transfer_id) const;
    /// Returns one page of the files in a folder, or of everything below it.
    std::expected<protocol::FileListDirResult, transport::ConnectError> list_file_directory(
        const protocol::FileListDir& request, std::uint64_t transfer_id) const;

    const std::shared_ptr<FileTransfers>& transfers() const { return transfers_; }

 private:
    std::shared_ptr<FileTransfers> transfers_;
};

/// Returns true if the host has refused a request or ended a transfer.
bool is_refusal(const protocol::FileMessage& message);
/// Returns the error for the body of a FileError or FileCancel. Reasons that the app doesn't know are
/// replaced by `other`.
transport::ConnectError file_message_error(std::string_view other, ByteView body);

}  // namespace quillomar::client
