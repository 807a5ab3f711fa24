#include "protocol/video/video_reassembler.h"

#include <ctime>

#include "base/testing/vectors.h"

namespace quillomar::protocol {
namespace {

constexpr std::size_t kChunk = VideoChunkPacket::kMaxDataLen;
constexpr Instant kStart{100s};

/// A sender and a receiver, connected by a path that loses the chunks that the test selects.
class ReassemblerTest : public ::testing::Test {
 protected:
    struct SentChunk {
        Bytes payload;
        std::uint16_t frame_flags;
    };

    /// Returns the chunks of the next frame in sending order.
    std::vector<SentChunk> pack(std::size_t length, bool keyframe) {
        encoded = testing::vector_bytes({{"length", length}, {"byte i", "(7 * i + 3) mod 256"}});
        ChunkedFrame frame = packer.packetize_frame(encoded, keyframe, 0).value();
        std::vector<SentChunk> chunks;
        for (std::size_t i = 0; i < frame.size(); ++i) {
            VideoChunkPacket chunk = frame[i];
            chunks.push_back({Bytes(chunk.encoded_len()), chunk.frame_flags});
            chunk.encode_into(chunks.back().payload);
        }
        return chunks;
    }
    std::string receive(const VideoChunkPacket& chunk) {
        auto result = reassembler.feed(chunk, now);
        if (!result) return base::debug(result.error());
        if (!*result) return "";
        ByteView bytes = (*result)->encoded();
        bool right = std::equal(bytes.begin(), bytes.end(), encoded.begin(), encoded.end());
        return (right ? "frame " : "wrong frame ") + std::to_string((*result)->frame_id);
    }
    std::string receive(const SentChunk& chunk) {
        return receive(VideoChunkPacket::decode(chunk.payload, chunk.frame_flags).value());
    }
    /// Returns the requested ranges as "frame:begin+length".
    std::vector<std::string> missing() {
        std::vector<std::string> ranges;
        for (const VideoRepairRequest& request : reassembler.missing_chunks(now)) {
            ranges.push_back(std::to_string(request.frame_id) + ":" + std::to_string(request.offset) + "+" +
                             std::to_string(request.length));
        }
        return ranges;
    }
    using Ranges = std::vector<std::string>;

    Packer packer{VideoCodec::H264};
    Reassembler reassembler{8192, 5s};
    Bytes encoded;
    Instant now = kStart;
};

TEST_F(ReassemblerTest, AssemblesAFrameFromChunksInAnyOrder) {
    auto chunks = pack(10 * kChunk + 7, true);
    for (std::size_t i = chunks.size() - 1; i > 0; --i) {
        // In reverse order, each parity chunk rebuilds the first chunk of its pair before that chunk arrives.
        std::string expected = i == 1 ? "frame 1" : "";
        EXPECT_EQ(receive(chunks[i]), expected) << i;
    }
    EXPECT_EQ(reassembler.in_progress_chunk_count(), 0u);
}

TEST_F(ReassemblerTest, IgnoresChunksOfACompleteFrame) {
    auto chunks = pack(2 * kChunk, true);
    EXPECT_EQ(receive(chunks[0]), "");
    EXPECT_EQ(receive(chunks[1]), "frame 1");
    EXPECT_EQ(receive(chunks[2]), "");  // the parity chunk at the end of every such keyframe
    EXPECT_EQ(receive(chunks[0]), "");
    EXPECT_TRUE(reassembler.in_progress_frame_ids().empty());
}

TEST_F(ReassemblerTest, ParityRebuildsOneLostChunkOfAPair) {
    for (std::size_t lost : {0, 1, 3, 4}) {
        SCOPED_TRACE(lost);
        auto chunks = pack(3 * kChunk + 100, true);
        std::string given;
        for (std::size_t i = 0; i < chunks.size(); ++i) {
            if (i != lost) given += receive(chunks[i]);
        }
        EXPECT_EQ(given, "frame " + std::to_string(packer.next_frame_id() - 1));
    }
}

TEST_F(ReassemblerTest, ParityHelpsALostPairOnceOneChunkIsRepaired) {
    auto chunks = pack(3 * kChunk, true);
    EXPECT_EQ(receive(chunks[2]), "");
    EXPECT_EQ(receive(chunks[3]), "");
    EXPECT_EQ(missing(), Ranges{"1:0+2542"});
    EXPECT_EQ(receive(chunks[1]), "frame 1");
}

TEST_F(ReassemblerTest, ParityAloneCanContainAWholeFrame) {
    Bytes data(40, 9);
    encoded = data;
    VideoChunkHeader header{.frame_id = 1, .coded_frame_bytes = 40, .chunk_bytes = 40, .fec_flags = 0x81};
    EXPECT_EQ(receive(VideoChunkPacket{header, Frame::kFlagKeyframe, data, {}}), "frame 1");
}

TEST_F(ReassemblerTest, RequestsGapsOfEveryFrameWithoutImmediateRepeats) {
    for (auto& chunk : pack(1, true)) receive(chunk);
    auto first = pack(5 * kChunk, false);
    auto second = pack(4 * kChunk, false);
    receive(first[0]);
    EXPECT_EQ(missing(), Ranges{});  // the rest may still arrive
    receive(first[3]);
    EXPECT_EQ(missing(), Ranges{"2:1271+2542"});

    now += 34ms;
    receive(first[1]);
    receive(second[0]);
    EXPECT_EQ(missing(), Ranges{"2:5084+1271"});  // the rest of the gap was requested a moment ago

    now += 1ms;
    EXPECT_EQ(missing(), Ranges{"2:2542+1271"});
    now += 30ms;
    EXPECT_EQ(missing(), Ranges{"3:1271+3813"});  // no more data arrives for the newest frame
    now += 34ms;
    EXPECT_EQ(missing(), (Ranges{"2:2542+1271", "2:5084+1271"}));
}

TEST_F(ReassemblerTest, SlowNetworkDoesntMakeTheEndOfAFrameLost) {
    for (auto& chunk : pack(1, true)) receive(chunk);
    for (int frame = 0; frame < 3; ++frame) {
        for (auto& chunk : pack(10 * kChunk, false)) {
            receive(chunk);
            now += 34ms;  // 300 kbit/s
            missing();
        }
    }
    EXPECT_LE(reassembler.missed_chunks(), 9U) << "only while the bandwidth is unknown";
    const auto chunks = pack(2 * kChunk, false);
    receive(chunks[0]);
    now += 70ms;
    EXPECT_EQ(missing(), Ranges{"5:1271+1271"});
}

TEST_F(ReassemblerTest, CountsEachMissingChunkOnce) {
    for (auto& chunk : pack(1, true)) receive(chunk);
    auto chunks = pack(6 * kChunk, false);
    receive(chunks[0]);
    receive(chunks[5]);
    for (int i = 0; i < 10; ++i) {
        EXPECT_FALSE(missing().empty());
        if (i == 5) receive(chunks[2]);  // one chunk arrives and leaves two gaps
        now += 35ms;
    }
    EXPECT_EQ(reassembler.missed_chunks(), 4u);
}

TEST_F(ReassemblerTest, RequestsCompletelyLostFrames) {
    for (auto& chunk : pack(1, true)) receive(chunk);
    pack(600, false);
    const auto overtaken = pack(600, false);
    const auto newer = pack(600, false);
    EXPECT_EQ(receive(newer[0]), "frame 4");
    EXPECT_EQ(missing(), (Ranges{"2:0+1271", "3:0+1271"}));
    EXPECT_EQ(missing(), Ranges{});
    EXPECT_EQ(receive(overtaken[0]), "frame 3");
    EXPECT_EQ(receive(overtaken[0]), "");
    now += 35ms;
    EXPECT_EQ(missing(), Ranges{"2:0+1271"});
}

TEST_F(ReassemblerTest, NeedsNothingBeforeAKeyframe) {
    for (auto& chunk : pack(1, true)) receive(chunk);
    pack(600, false);  // lost completely
    const auto torn = pack(2000, false);
    receive(torn[0]);
    const auto keyframe = pack(600, true);
    EXPECT_EQ(missing(), (Ranges{"2:0+1271"}));
    EXPECT_EQ(receive(keyframe[0]), "frame 4");
    now += 35ms;
    EXPECT_EQ(missing(), Ranges{});
    EXPECT_EQ(reassembler.purge_stale(now + 6s), 0U) << "no frame is missing";
    EXPECT_EQ(receive(torn[1]), "");
}

TEST_F(ReassemblerTest, RequestsACompletelyLostFirstKeyframe) {
    const auto keyframe = pack(600, true);
    pack(600, false);
    receive(pack(600, false)[0]);
    EXPECT_EQ(missing(), (Ranges{"1:0+1271", "2:0+1271"}));
    EXPECT_EQ(receive(keyframe[0]), "frame 1");
}

TEST_F(ReassemblerTest, SplitsLongGapsIntoSeveralRanges) {
    for (auto& chunk : pack(1, true)) receive(chunk);
    auto chunks = pack(200'000 + 1, false);
    receive(chunks[0]);
    now += 30ms;
    EXPECT_EQ(missing(), (Ranges{"2:1271+65535", "2:66806+65535", "2:132341+65535", "2:197876+2125"}));
}

TEST_F(ReassemblerTest, LimitsRequestsToOneMessage) {
    for (auto& chunk : pack(1, true)) receive(chunk);
    auto chunks = pack(100 * kChunk, false);
    for (std::size_t i = 1; i < chunks.size(); i += 2) receive(chunks[i]);
    EXPECT_EQ(missing().size(), 32u);
    EXPECT_EQ(missing().size(), 18u);  // the rest follows with the next call
    EXPECT_EQ(missing().size(), 0u);
}

TEST_F(ReassemblerTest, RejectsContradictoryChunks) {
    Bytes data(100, 1);
    encoded = data;
    auto chunk = [&](std::uint32_t offset, std::uint16_t length) {
        VideoChunkHeader header{.frame_id = 1,
                                .coded_frame_bytes = 100,
                                .offset = offset,
                                .chunk_bytes = length,
                                .dependency_frame_id = 1};
        std::uint16_t flags = offset + length == 100 ? Frame::kFlagEndOfFrame : 0;
        return VideoChunkPacket{header, flags, ByteView(data).subspan(offset, length), {}};
    };
    EXPECT_EQ(receive(chunk(0, 50)), "");
    EXPECT_EQ(receive(chunk(0, 50)), "");
    EXPECT_EQ(receive(chunk(0, 40)), "DuplicateChunk { offset: 0 }");
    EXPECT_EQ(receive(chunk(50, 50)), "frame 1");

    auto next = [&](VideoChunkPacket packet, std::uint64_t frame_id) {
        packet.header.frame_id = frame_id;
        return packet;
    };
    EXPECT_EQ(receive(next(chunk(20, 50), 2)), "");
    EXPECT_EQ(receive(next(chunk(60, 40), 2)), "OverlappingChunk { offset: 60, prev_end: 70 }");
    EXPECT_TRUE(reassembler.in_progress_frame_ids().empty());
    EXPECT_EQ(receive(next(chunk(20, 50), 3)), "");
    EXPECT_EQ(receive(next(chunk(10, 20), 3)), "OverlappingChunk { offset: 10, prev_end: 70 }");

    EXPECT_EQ(receive(next(chunk(20, 50), 4)), "");
    VideoChunkPacket other = next(chunk(70, 30), 4);
    other.header.codec = VideoCodec::Vp8;
    EXPECT_EQ(receive(other), "InvariantMismatch");

    VideoChunkPacket unmarked = next(chunk(50, 50), 5);
    unmarked.frame_flags = 0;
    EXPECT_EQ(receive(unmarked), "FinalChunkMissingEndOfFrame");
    VideoChunkPacket marked = next(chunk(0, 50), 5);
    marked.frame_flags = Frame::kFlagEndOfFrame;
    EXPECT_EQ(receive(marked), "EndOfFrameFlagOnNonFinalChunk");
}

TEST_F(ReassemblerTest, ParityThatFitsNoGroupDoesNoHarm) {
    auto chunks = pack(4 * kChunk, true);
    receive(chunks[0]);
    VideoChunkPacket parity = VideoChunkPacket::decode(chunks[2].payload, chunks[2].frame_flags).value();
    parity.header.offset = 100;  // would rebuild bytes that exist already
    EXPECT_EQ(receive(parity), "FecParityInvalidGroup");
    parity.frame_flags |= Frame::kFlagEndOfFrame;
    EXPECT_EQ(receive(parity), "FecParityMarkedEndOfFrame");
    EXPECT_EQ(receive(chunks[1]), "");
    EXPECT_EQ(receive(chunks[3]), "");
    EXPECT_EQ(receive(chunks[4]), "frame 1");
}

TEST_F(ReassemblerTest, UnusedParityIsCheap) {
    constexpr std::uint32_t kCount = 4000;
    const Bytes data(1);
    VideoChunkHeader header{.frame_id = 1, .coded_frame_bytes = 4 * kCount, .chunk_bytes = 1};
    const std::clock_t start = std::clock();
    for (header.offset = 0; header.offset < kCount; ++header.offset) {
        header.fec_flags = 0x82;
        receive(VideoChunkPacket{header, Frame::kFlagKeyframe, data, {}});
    }
    header.fec_flags = 0;
    for (header.offset = 2 * kCount; header.offset < 3 * kCount; ++header.offset) {
        receive(VideoChunkPacket{header, Frame::kFlagKeyframe, data, {}});
    }
    EXPECT_EQ(reassembler.in_progress_chunk_count(), 2 * kCount);
    EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC / 4);
}

TEST_F(ReassemblerTest, OneRepairedChunkCanRestoreAllOthers) {
    encoded = testing::vector_bytes({{"length", 200}, {"byte i", "(7 * i + 3) mod 256"}});
    VideoChunkHeader header{.frame_id = 1, .coded_frame_bytes = 200, .chunk_bytes = 1};
    std::string given;
    header.fec_flags = 0x82;
    for (header.offset = 0; header.offset < 199; ++header.offset) {
        const Bytes parity{static_cast<std::uint8_t>(encoded[header.offset] ^ encoded[header.offset + 1])};
        given += receive(VideoChunkPacket{header, Frame::kFlagKeyframe, parity, {}});
    }
    EXPECT_EQ(given, "");
    header.fec_flags = 0;
    header.offset = 100;
    EXPECT_EQ(receive(VideoChunkPacket{header, Frame::kFlagKeyframe, ByteView(encoded).subspan(100, 1), {}}),
              "frame 1");
}

TEST_F(ReassemblerTest, KeepsAFrameWhileMoreChunksArrive) {
    encoded = {1, 2, 3};
    VideoChunkHeader header{.frame_id = 1, .coded_frame_bytes = 3, .chunk_bytes = 1};
    for (; header.offset < 2; ++header.offset) {
        const ByteView part = ByteView(encoded).subspan(header.offset, 1);
        EXPECT_EQ(receive(VideoChunkPacket{header, Frame::kFlagKeyframe, part, {}}), "");
        now += 4s;
        EXPECT_EQ(reassembler.purge_stale(now), 0U);
    }
}

TEST_F(ReassemblerTest, GivesUpOldFramesButKeepsKeyframesLonger) {
    auto open = [&](std::uint64_t frame_id, bool keyframe) {
        VideoChunkHeader header{.frame_id = frame_id, .coded_frame_bytes = 2, .chunk_bytes = 1};
        header.dependency_frame_id = keyframe ? 0 : 1;
        static const Bytes data(1);
        std::uint16_t flags = keyframe ? Frame::kFlagKeyframe : 0;
        EXPECT_EQ(receive(VideoChunkPacket{header, flags, data, {}}), "");
    };
    open(1, true);
    open(39, false);
    open(40, false);
    open(100, false);
    open(38, false);  // started too late
    EXPECT_EQ(reassembler.in_progress_frame_ids(), (std::vector<std::uint64_t>{1, 40, 100}));

    EXPECT_EQ(reassembler.purge_stale(now + 5s), 0u);
    EXPECT_EQ(reassembler.purge_stale(now + 5s + 1ns), 3u);
    EXPECT_EQ(reassembler.in_progress_chunk_count(), 0u);
}

TEST_F(ReassemblerTest, AllocatesNothingForFramesThatCantComplete) {
    VideoChunkHeader header{.frame_id = 1, .coded_frame_bytes = 0xFFFFFFFF, .chunk_bytes = 1};
    Bytes data(1);
    EXPECT_EQ(receive(VideoChunkPacket{header, Frame::kFlagKeyframe, data, {}}), "AssemblyBufferFull");
    EXPECT_TRUE(reassembler.in_progress_frame_ids().empty());

    reassembler = Reassembler(3, 5s);
    header.coded_frame_bytes = 100;
    for (std::uint32_t offset : {0, 1, 2}) {
        header.offset = offset;
        EXPECT_EQ(receive(VideoChunkPacket{header, Frame::kFlagKeyframe, data, {}}), "");
    }
    header.offset = 3;
    EXPECT_EQ(receive(VideoChunkPacket{header, Frame::kFlagKeyframe, data, {}}), "AssemblyBufferFull");

    for (header.frame_id = 2; header.frame_id <= 1000; ++header.frame_id) {
        EXPECT_EQ(receive(VideoChunkPacket{header, Frame::kFlagKeyframe, data, {}}), "");
    }
    EXPECT_EQ(reassembler.in_progress_frame_ids().size(), 128u);
    EXPECT_EQ(reassembler.in_progress_frame_ids().back(), 1000u);
}

TEST_F(ReassemblerTest, HoldsUpTo64MegabytesOfIncompleteFrames) {
    const Bytes data(VideoChunkPacket::kMaxDataLen);
    VideoChunkHeader header{.coded_frame_bytes = 10'000'000, .chunk_bytes = VideoChunkPacket::kMaxDataLen};
    for (header.frame_id = 1; header.frame_id <= 9; ++header.frame_id) {
        EXPECT_EQ(receive(VideoChunkPacket{header, Frame::kFlagKeyframe, data, {}}), "");
    }
    EXPECT_EQ(reassembler.in_progress_frame_ids(), (std::vector<std::uint64_t>{4, 5, 6, 7, 8, 9}));

    header.frame_id = 4;  // the oldest frame repeatedly gets parity that can't rebuild anything
    header.offset = 2 * VideoChunkPacket::kMaxDataLen;
    header.fec_flags = 0x82;
    for (int i = 0; i < 8000; ++i) {
        EXPECT_EQ(receive(VideoChunkPacket{header, Frame::kFlagKeyframe, data, {}}), "");
    }
    EXPECT_EQ(reassembler.in_progress_frame_ids(), (std::vector<std::uint64_t>{4, 6, 7, 8, 9}));
}

}  // namespace
}  // namespace quillomar::protocol
