#include "codec/unfinished_blocks.h"

#include <gtest/gtest.h>

namespace quillomar::codec {
namespace {

TEST(UnfinishedBlocks, AreFinishedAfterEnoughRoundsAtTheFinestQuantizer) {
    UnfinishedBlocks blocks(16, 16);
    auto rounds_until_finished = [&](int quantizer) {
        int rounds = 0;
        for (; !blocks.all_finished() && rounds < 100; ++rounds) blocks.encoded(quantizer);
        return rounds;
    };
    blocks.encoded(40);
    EXPECT_EQ(rounds_until_finished(30), 4);
    blocks.encoded(32);
    EXPECT_TRUE(blocks.all_finished());
    blocks.encoded(20);  // finer quantizer: the block needs more rounds
    EXPECT_FALSE(blocks.all_finished());
    EXPECT_EQ(rounds_until_finished(20), 4);

    blocks.open_all();
    blocks.encoded(20);
    for (int i = 0; i < 100; ++i) blocks.encoded(40);  // coarser rounds don't count
    EXPECT_FALSE(blocks.all_finished());
}

}  // namespace
}  // namespace quillomar::codec
