#pragma once

#include <map>
#include <vector>

#include "protocol/files/file_progress.h"

namespace quillomar::protocol {

/// What became of a block.
enum class BlockFate { Released, Duplicate, Held, Dropped };
DEBUG_ENUM(BlockFate, Released, Duplicate, Held, Dropped)

/// Puts the blocks of one transfer in order. A block that comes early waits here; one that comes far too
/// early is dropped, for the sender will send it again.
class FileReorderBuffer {
 public:
    static constexpr std::size_t kMaxBlocks = 256;

    explicit FileReorderBuffer(std::size_t max_blocks = kMaxBlocks) : max_blocks_(max_blocks) {}

    /// Empties `released` and moves into it, in order, the blocks whose turn has come with this one.
    FileResult<BlockFate> accept(FileProgress& progress, FileBlock block, std::vector<FileBlock>& released);

 private:
    Outcome<FilePayloadError> release(FileProgress& progress, FileBlock block,
                                      std::vector<FileBlock>& released);
    FileResult<BlockFate> hold(const FileProgress& progress, FileBlock block);

    std::size_t max_blocks_;
    std::map<std::uint64_t, FileBlock> held_;  ///< by offset
};

}  // namespace quillomar::protocol
