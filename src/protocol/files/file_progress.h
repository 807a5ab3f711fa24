#pragma once

#include "base/clock.h"
#include "protocol/files/file_messages.h"

namespace quillomar::protocol {

/// Progress of a transfer at the receiver.
struct FileProgress {
    std::uint64_t size = 0;    ///< size of the whole file
    std::uint64_t bytes = 0;   ///< everything before this offset has been received
    std::uint64_t blocks = 0;  ///< index of the next block
    FileTransferState state = FileTransferState::Accepted;

    /// Fails if the transfer isn't running or the block isn't inside the file.
    Outcome<FilePayloadError> check(const FileBlock& block) const;
    /// Accepts only the next block. For transfers without flow control.
    Outcome<FilePayloadError> add(const FileBlock& block);
    /// Counts the next block without checking it.
    void advance(const FileBlock& block);
    /// Ends the transfer. Fails if the file is incomplete or has another size.
    Outcome<FilePayloadError> finish(std::uint64_t final_size);

    DEBUG_FIELDS(FileProgress, size, bytes, blocks, state)
};

/// Both sides end a transfer after this time without a message. If the connection is lost, the session ends
/// earlier.
constexpr Duration kFileSilence = 30s;

}  // namespace quillomar::protocol
