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
