#pragma once

#include "client/files/file_transfers.h"

namespace quillomar::client {

/// Asks the host about its shared files. Every call is a transfer with an id of its own, which nothing else
/// in this process has used, and waits for the host's answer. Cheap to copy; any thread may call it.
class FileChannelClient {
 public:
    explicit FileChannelClient(std::shared_ptr<FileTransfers> transfers) : transfers_(std::move(transfers)) {}

    /// What the host grants.
    std::expected<protocol::FileOpen, transport::ConnectError> open_file_channel(
        std::uint64_t transfer_id) const;
    /// One page of a folder, or of all that lies below it.
    std::expected<protocol::FileListDirResult, transport::ConnectError> list_file_directory(
        const protocol::FileListDir& wanted, std::uint64_t transfer_id) const;

    const std::shared_ptr<FileTransfers>& transfers() const { return transfers_; }

 private:
    std::shared_ptr<FileTransfers> transfers_;
};

/// Whether the host says no, or that a transfer is over.
bool is_refusal(const protocol::FileMessage& message);
/// What the host's FileError or FileCancel says: one of the texts that the user interface knows, else
/// `other`.
transport::ConnectError file_message_error(std::string_view other, ByteView body);

}  // namespace quillomar::client
