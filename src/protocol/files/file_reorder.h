#pragma once

#include <map>
#include <vector>

#include "protocol/files/file_progress.h"

namespace quillomar::protocol {

/// Result of FileReorderBuffer::accept().
enum class BlockResult { Released, Duplicate, Held, Dropped };

/// Puts the blocks of a transfer in order. Stores blocks that arrive early. Drops those that are too far
/// ahead, because the sender sends them again.
class FileReorderBuffer {
 public:
    static constexpr std::size_t kMaxBlocks = 256;

    explicit FileReorderBuffer(std::size_t max_blocks = kMaxBlocks) : max_blocks_(max_blocks) {}

    /// Replaces the content of `released` with the blocks that are in order now.
    FileResult<BlockResult> accept(FileProgress& progress, FileBlock block, std::vector<FileBlock>& released);

 private:
    Outcome<FilePayloadError> release(FileProgress& progress, FileBlock block,
                                      std::vector<FileBlock>& released);
    FileResult<BlockResult> hold(const FileProgress& progress, FileBlock block);

    std::size_t max_blocks_;
    std::map<std::uint64_t, FileBlock> held_;  ///< by offset
};

}  // namespace quillomar::protocol
