#include "protocol/video/video_repair.h"

#include <algorithm>
#include <numeric>
#include <random>

#include "base/testing/vectors.h"
#include "protocol/video/video_reassembler.h"
#include "protocol/video/video_repair_history.h"

namespace quillomar::protocol {
namespace {

using testing::Json;
using testing::vector_bytes;

TEST(VideoRepairNack, MatchesTheTestVectors) {
    std::size_t count = 0;
    for (const Json& vector : testing::load_vectors("vectors/video.json")) {
        if (!vector.at("name").get<std::string>().starts_with("VideoRepair")) continue;
        SCOPED_TRACE(vector.at("name").get<std::string>());
        ++count;
        auto decoded = VideoRepairNack::decode(vector_bytes(vector.at("bytes")));
        if (vector.contains("error")) {
            ASSERT_FALSE(decoded);
            EXPECT_EQ(base::debug(decoded.error()), vector.at("error").get<std::string>());
            continue;
        }
        VideoRepairNack nack;
        for (const Json& entry : vector.at("fields").at("entries")) {
            nack.requests.push_back({entry.at(0), entry.at(1), entry.at(2), entry.at(3)});
        }
        EXPECT_EQ(base::to_hex(nack.encode().value()), vector.at("bytes").get<std::string>());
        EXPECT_EQ(*decoded, nack);
    }
    EXPECT_GT(count, 0u);
}

TEST(VideoRepairNack, RejectsWhatThePeerWouldReject) {
    VideoRepairNack nack;
    EXPECT_EQ(base::debug(nack.encode()), "Err(VideoRepairEmpty)");
    nack.requests.assign(32, {1, 0, 0, 1});
    EXPECT_EQ(nack.encode()->size(), 482u);
    nack.requests[31].length = 0;
    EXPECT_EQ(base::debug(nack.encode()), "Err(ChunkBytesZero)");
    nack.requests.push_back({1, 0, 0, 1});
    EXPECT_EQ(base::debug(nack.encode()), "Err(VideoRepairTooManyRequests { actual: 33 })");
}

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

TEST(VideoRepair, EveryFrameSurvivesABadNetwork) {
    std::mt19937 random(1);
    Packer packer(VideoCodec::Vp9);
    VideoRepairHistory history;
    Reassembler reassembler(8192, 5s);
    Instant now{100s};
    std::map<std::uint64_t, Bytes> unseen;  // frames that were sent but not received yet

    auto carry = [&](const VideoChunkPacket& chunk) {
        if (random() % 100 < 30) return;
        Bytes payload(chunk.encoded_len());
        chunk.encode_into(payload);
        for (std::size_t copies = 1 + random() % 2; copies > 0; --copies) {
            auto decoded = VideoChunkPacket::decode(payload, chunk.frame_flags).value();
            auto frame = reassembler.feed(decoded, now);
            ASSERT_TRUE(frame) << base::debug(frame.error());
            if (!*frame) continue;
            ByteView encoded = (*frame)->encoded();
            EXPECT_EQ(to_bytes(encoded), unseen.at((*frame)->frame_id));
            unseen.erase((*frame)->frame_id);
        }
    };
    for (int i = 0; i < 300; ++i) {
        now += 10ms;
        if (i < 100) {
            Bytes encoded(1 + random() % 60'000);
            for (std::uint8_t& byte : encoded) byte = static_cast<std::uint8_t>(random());
            auto frame = packer.packetize_frame(encoded, i % 50 == 0, 0).value();
            history.insert(frame);
            unseen[frame.frame_id()] = encoded;
            std::vector<std::size_t> order(frame.size());
            std::iota(order.begin(), order.end(), 0);
            std::shuffle(order.begin(), order.end(), random);
            for (std::size_t index : order) carry(frame[index]);
        }
        for (const VideoRepairRequest& request : reassembler.missing_chunks(now)) {
            for (const VideoChunkPacket& chunk : history.chunks_covering(request)) carry(chunk);
        }
    }
    EXPECT_TRUE(reassembler.in_progress_frame_ids().empty());
    // A keyframe makes all earlier incomplete frames obsolete. A frame that got lost completely is detected
    // when a newer one arrives.
    for (const auto& [frame_id, encoded] : unseen) {
        EXPECT_TRUE((frame_id > 40 && frame_id <= 50) || frame_id == 100) << frame_id;
    }
}

}  // namespace
}  // namespace quillomar::protocol
