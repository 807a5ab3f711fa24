#include "protocol/video/video_repair_history.h"

#include <gtest/gtest.h>

#include "base/testing/vectors.h"

namespace quillomar::protocol {
namespace {

using testing::vector_bytes;

class VideoRepairHistoryTest : public ::testing::Test {
 protected:
    static constexpr std::size_t kChunk = VideoChunkPacket::kMaxDataLen;

    ChunkedFrame send(const Bytes& encoded, bool keyframe) {
        ChunkedFrame frame = packer.packetize_frame(encoded, keyframe, 5).value();
        history.insert(frame);
        return frame;
    }
    std::vector<std::size_t> offsets(std::uint64_t frame_id, std::size_t offset, std::size_t length) {
        std::vector<std::size_t> result;
        for (const VideoChunkPacket& chunk : history.chunks_covering(
                 {frame_id, 0, static_cast<std::uint32_t>(offset), static_cast<std::uint16_t>(length)})) {
            result.push_back(chunk.header.offset);
        }
        return result;
    }

    Packer packer{VideoCodec::Vp9};
    VideoRepairHistory history;
};

TEST_F(VideoRepairHistoryTest, ReturnsEveryChunkThatARangeTouches) {
    Bytes encoded = vector_bytes({{"length", 4 * kChunk - 1}, {"byte i", "(7 * i + 3) mod 256"}});
    send(encoded, true);
    send(Bytes(10), false);

    using Offsets = std::vector<std::size_t>;
    EXPECT_EQ(offsets(1, kChunk, 2 * kChunk), (Offsets{kChunk, 2 * kChunk}));
    EXPECT_EQ(offsets(1, kChunk - 1, 2), (Offsets{0, kChunk}));
    EXPECT_EQ(offsets(1, 3 * kChunk, 65535), (Offsets{3 * kChunk}));
    EXPECT_EQ(offsets(1, 4 * kChunk, 1), Offsets{});
    EXPECT_EQ(offsets(2, 0, 10), Offsets{0});
    EXPECT_EQ(offsets(3, 0, 10), Offsets{});

    // A repeated chunk equals the original one, even though the encoder has reused its buffer in the
    // meantime.
    Bytes first(encoded.begin() + 3 * kChunk, encoded.end());
    encoded.assign(encoded.size(), 0);
    VideoChunkPacket again = history.chunks_covering({1, 0, 3 * kChunk, 1}).at(0);
    EXPECT_EQ(Bytes(again.data.begin(), again.data.end()), first);
    EXPECT_TRUE(again.keyframe() && again.end_of_frame() && !again.header.is_parity());
    EXPECT_EQ(again.header.frame_stamp, 5u);
}

TEST_F(VideoRepairHistoryTest, EvictsTheOldestChunksFirst) {
    send(Bytes(2 * kChunk), true);
    for (std::size_t i = 0; i < VideoRepairHistory::kCapacity - 2; ++i) send(Bytes(1), false);
    EXPECT_EQ(offsets(1, 0, 2 * kChunk).size(), 2u);
    send(Bytes(1), false);
    EXPECT_EQ(offsets(1, 0, 2 * kChunk), std::vector<std::size_t>{kChunk});
    send(Bytes(1), false);
    EXPECT_TRUE(offsets(1, 0, 2 * kChunk).empty());
    EXPECT_EQ(offsets(2, 0, 1).size(), 1u);
}

}  // namespace
}  // namespace quillomar::protocol
