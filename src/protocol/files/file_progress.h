#pragma once

#include "base/clock.h"
#include "protocol/files/file_messages.h"

namespace quillomar::protocol {

/// How far one transfer has come. The sender keeps one for what it has sent, the receiver for what it has
/// taken.
struct FileProgress {
    std::uint64_t size = 0;    ///< of the whole file
    std::uint64_t bytes = 0;   ///< everything before this offset is there
    std::uint64_t blocks = 0;  ///< the index that the next block must have
    FileTransferState state = FileTransferState::Accepted;

    /// A block may come at all: the transfer runs, and the block lies within its file.
    Outcome<FilePayloadError> check(const FileBlock& block) const;
    /// Counts a block that must be the next one, for a transfer without flow control.
    Outcome<FilePayloadError> take(const FileBlock& block);
    /// Counts a block that is known to be the next one.
    void advance(const FileBlock& block);
    /// Closes the transfer with the size that FileDone names, once everything is there.
    Outcome<FilePayloadError> finish(std::uint64_t final_size);

    DEBUG_FIELDS(FileProgress, size, bytes, blocks, state)
};

/// After so much silence either side gives a file up. Where the road itself is gone, the session ends sooner.
constexpr Duration kFileSilence = 30s;

}  // namespace quillomar::protocol
