#include "protocol/files/file_reorder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace quillomar::protocol {
namespace {

constexpr std::uint64_t kSize = 1024 * 1000;

FileBlock block(std::uint64_t index, std::uint64_t offset, std::size_t len = 1024) {
    return {{}, index, offset, kSize, Bytes(len, static_cast<std::uint8_t>(index))};
}
FileBlock full_block(std::uint64_t index) { return block(index, 1024 * index); }

class FileReorder : public ::testing::Test {
 protected:
    /// Returns the fate of a block and the released indexes, or the error.
    std::string accept(FileBlock given) {
        auto fate = buffer.accept(progress, std::move(given), released);
        if (!fate) return base::debug(fate.error());
        std::vector<std::uint64_t> indexes;
        indexes.reserve(released.size());
        for (const FileBlock& b : released) indexes.push_back(b.block_index);
        return base::debug(*fate) + " " + base::debug(indexes);
    }

    FileProgress progress{.size = kSize};
    FileReorderBuffer buffer;
    std::vector<FileBlock> released;
};

TEST_F(FileReorder, ReleasesBlocksInOrder) {
    EXPECT_EQ(accept(full_block(1)), "Held []");
    EXPECT_EQ(accept(full_block(2)), "Held []");
    EXPECT_EQ(accept(full_block(2)), "Duplicate []");
    EXPECT_EQ(accept(full_block(0)), "Released [0, 1, 2]");
    EXPECT_EQ(progress, (FileProgress{kSize, 3072, 3, FileTransferState::Streaming}));
    EXPECT_EQ(accept(full_block(1)), "Duplicate []");
    EXPECT_EQ(accept(full_block(3)), "Released [3]");
}

TEST_F(FileReorder, RejectsContradictoryBlocks) {
    for (std::uint64_t i = 0; i < 4; ++i) accept(full_block(i));
    EXPECT_EQ(accept(block(4, 3584)), "OverlappingBlock { expected: 4096, offset: 3584, len: 1024 }");
    EXPECT_EQ(accept(block(5, 4096)), "BlockIndexMismatch { expected: 4, actual: 5 }");
    EXPECT_EQ(accept(full_block(5)), "Held []");
    EXPECT_EQ(accept(block(5, 5120, 9)), "OverlappingBlock { expected: 4096, offset: 5120, len: 9 }");

    FileBlock of_another_file = full_block(4);
    of_another_file.negotiated_size = kSize + 1;
    EXPECT_THAT(accept(of_another_file), ::testing::StartsWith("BlockOutOfRange"));

    // If the index of a held block is wrong, the transfer ends, and the blocks before it aren't returned.
    EXPECT_EQ(accept(block(9, 6144)), "Held []");
    EXPECT_EQ(accept(full_block(4)), "BlockIndexMismatch { expected: 6, actual: 9 }");
    EXPECT_TRUE(released.empty());

    progress.state = FileTransferState::Done;
    EXPECT_EQ(accept(full_block(6)), "StateViolation { state: Done, payload_type: FileBlock }");
}

TEST_F(FileReorder, LimitsTheBufferedBlocks) {
    EXPECT_EQ(accept(full_block(256)), "Dropped []");
    for (std::uint64_t i = 0; i < 256; ++i) EXPECT_EQ(accept(block(i + 1, i + 1, 1)), "Held []");
    EXPECT_EQ(accept(full_block(255)), "Dropped []");
    accept(block(0, 0, 1));
    EXPECT_EQ(progress.blocks, 257U);
}

}  // namespace
}  // namespace quillomar::protocol
