#include "protocol/handshake/handshake_chunks.h"

#include "base/testing/vectors.h"
#include "protocol/frame.h"

namespace quillomar::protocol {
namespace {

Bytes pattern(std::size_t length) {
    Bytes bytes(length);
    for (std::size_t i = 0; i < length; ++i) bytes[i] = static_cast<std::uint8_t>(i * 31 + i / 256);
    return bytes;
}

HsChunkPacket piece(std::uint32_t message_id, std::uint16_t index, std::uint16_t count, std::uint32_t offset,
                    std::size_t length, std::uint32_t total) {
    HsChunkPacket chunk;
    chunk.message_id = message_id;
    chunk.inner_payload_type = 7;
    chunk.chunk_index = index;
    chunk.chunk_count = count;
    chunk.chunk_offset = offset;
    chunk.total_len = total;
    chunk.data = Bytes(length, static_cast<std::uint8_t>(index + 1));
    return chunk;
}

TEST(HandshakeChunks, MatchTheTestVectors) {
    std::size_t seen = 0;
    for (const auto& vector : testing::load_vectors("vectors/handshake.json")) {
        if (!vector.at("name").get<std::string>().starts_with("HsChunk: ")) continue;
        SCOPED_TRACE(vector.at("name").get<std::string>());
        ++seen;
        const Bytes bytes = testing::vector_bytes(vector.at("bytes"));
        const auto chunk = HsChunkPacket::decode(bytes);
        if (vector.contains("error")) {
            ASSERT_FALSE(chunk);
            EXPECT_EQ(base::debug(chunk.error()), vector.at("error").get<std::string>());
        } else if (bytes.size() == HsChunkPacket::kHeaderLen) {
            const Bytes first = fragment_handshake_message(1, 7, Bytes(1428)).value().at(0);
            EXPECT_EQ(base::to_hex(ByteView(first).first(bytes.size())), base::to_hex(bytes));
        } else {
            EXPECT_EQ(chunk.value().encode(), bytes);
            EXPECT_EQ(chunk->message_id, 1u);
            EXPECT_EQ(chunk->chunk_offset, 1314u);
        }
    }
    EXPECT_EQ(seen, 4u);
}

TEST(HandshakeChunks, ChunksCanArriveInAnyOrder) {
    const Bytes message = pattern(3000);
    const auto packets = fragment_handshake_message(9, 7, message).value();
    ASSERT_EQ(packets.size(), 3u);
    EXPECT_EQ(packets[0].size() + Frame::kHeaderLen, Frame::kMaxLen);

    HsChunkReassembler reassembler(65536);
    auto feed = [&](std::size_t index) {
        return reassembler.feed(HsChunkPacket::decode(packets[index]).value()).value();
    };
    EXPECT_FALSE(feed(2));
    EXPECT_FALSE(feed(0));
    EXPECT_FALSE(feed(0)) << "duplicate chunks are harmless";
    EXPECT_EQ(feed(1), (HsChunkReassembler::Message{9, 7, message}));
    EXPECT_FALSE(feed(1)) << "starts from scratch";
}

TEST(HandshakeChunks, RejectsInvalidChunks) {
    struct Case {
        const char* error;
        HsChunkPacket chunk;
    };
    const Case cases[] = {
        {"ChunkCountZero", piece(1, 0, 0, 0, 1, 1)},
        {"ChunkIndexOutOfRange { index: 2, count: 2 }", piece(1, 2, 2, 0, 1, 1)},
        {"ChunkEmpty", piece(1, 0, 1, 0, 0, 1)},
        {"ChunkRangeInvalid { offset: 4294967295, length: 2, total: 10 }", piece(1, 0, 1, 0xFFFFFFFF, 2, 10)},
        {"ChunkRangeInvalid { offset: 9, length: 2, total: 10 }", piece(1, 0, 1, 9, 2, 10)},
    };
    for (const Case& test : cases) {
        const auto decoded = HsChunkPacket::decode(test.chunk.encode());
        ASSERT_FALSE(decoded) << test.error;
        EXPECT_EQ(base::debug(decoded.error()), test.error);
    }
    EXPECT_EQ(base::debug(HsChunkPacket::decode(Bytes(27))), "Err(ChunkTooShort)");
}

TEST(HandshakeChunks, RejectsChunksThatDontFormAMessage) {
    struct Case {
        const char* name;
        std::vector<HsChunkPacket> chunks;
        const char* error;
    };
    const Case cases[] = {
        {"too large", {piece(1, 0, 1, 0, 1, 101)}, "Err(MessageTooLarge { total: 101, limit: 100 })"},
        {"another count", {piece(1, 0, 3, 0, 10, 30), piece(1, 1, 2, 10, 10, 30)}, "Err(ChunkInconsistent)"},
        {"an overlap that fills the length",
         {piece(1, 0, 2, 0, 20, 30), piece(1, 1, 2, 10, 10, 30)},
         "Err(MessageGap { expected: 20, found: 10 })"},
        {"more bytes than the message has",
         {piece(1, 0, 9, 0, 20, 30), piece(1, 1, 9, 1, 20, 30)},
         "Err(MessageGap { expected: 30, found: 40 })"},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        HsChunkReassembler reassembler(100);
        for (std::size_t i = 0; i + 1 < test.chunks.size(); ++i)
            EXPECT_FALSE(reassembler.feed(test.chunks[i]).value());
        EXPECT_EQ(base::debug(reassembler.feed(test.chunks.back())), test.error);
        EXPECT_TRUE(reassembler.feed(piece(1, 0, 1, 0, 5, 5)).value()) << "the invalid message is discarded";
    }
}

TEST(HandshakeChunks, AssemblesUpToSixteenMessagesAtATime) {
    HsChunkReassembler reassembler(100);
    for (std::uint32_t id = 0; id < 16; ++id)
        EXPECT_FALSE(reassembler.feed(piece(id, 0, 2, 0, 1, 2)).value());
    EXPECT_EQ(base::debug(reassembler.feed(piece(16, 0, 2, 0, 1, 2))), "Err(TooManyMessages { limit: 16 })");
    EXPECT_TRUE(reassembler.feed(piece(3, 1, 2, 1, 1, 2)).value());
    EXPECT_FALSE(reassembler.feed(piece(16, 0, 2, 0, 1, 2)).value());
}

}  // namespace
}  // namespace quillomar::protocol
