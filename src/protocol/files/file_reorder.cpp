#include "protocol/files/file_reorder.h"

namespace quillomar::protocol {

using namespace file_payload_error;

FileResult<BlockResult> FileReorderBuffer::accept(FileProgress& progress, FileBlock block,
                                                  std::vector<FileBlock>& released) {
    released.clear();
    TRY_DO(progress.check(block));
    if (block.offset > progress.bytes) return hold(progress, std::move(block));
    if (block.offset < progress.bytes) {
        if (block.end() <= progress.bytes) return BlockResult::Duplicate;
        return fail(OverlappingBlock{progress.bytes, block.offset, block.data.size()});
    }

    TRY_DO(release(progress, std::move(block), released));
    while (!held_.empty() && held_.begin()->first <= progress.bytes) {
        FileBlock next = std::move(held_.extract(held_.begin()).mapped());
        if (next.offset < progress.bytes) continue;
        if (auto outcome = release(progress, std::move(next), released); !outcome) {
            released.clear();
            return fail(outcome.error());
        }
    }
    return BlockResult::Released;
}

Outcome<FilePayloadError> FileReorderBuffer::release(FileProgress& progress, FileBlock block,
                                                     std::vector<FileBlock>& released) {
    if (block.block_index != progress.blocks)
        return fail(BlockIndexMismatch{progress.blocks, block.block_index});
    progress.advance(block);
    released.push_back(std::move(block));
    return {};
}

FileResult<BlockResult> FileReorderBuffer::hold(const FileProgress& progress, FileBlock block) {
    if (block.offset - progress.bytes >= max_blocks_ * FileBlock::kMaxDataLen) return BlockResult::Dropped;
    if (auto same = held_.find(block.offset); same != held_.end()) {
        const FileBlock& held = same->second;
        if (held.block_index == block.block_index && held.data.size() == block.data.size()) {
            return BlockResult::Duplicate;
        }
        return fail(OverlappingBlock{progress.bytes, block.offset, block.data.size()});
    }
    if (held_.size() >= max_blocks_) return BlockResult::Dropped;
    held_.emplace(block.offset, std::move(block));
    return BlockResult::Held;
}

}  // namespace quillomar::protocol
