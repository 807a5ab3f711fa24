#include "protocol/video/video_chunks.h"

#include "base/crc32c.h"
#include "base/testing/vectors.h"
#include "crypto/suite.h"

namespace quillomar::protocol {
namespace {

using testing::Json;
using testing::vector_bytes;

Bytes encode(const VideoChunkPacket& chunk) {
    Bytes payload(chunk.encoded_len());
    chunk.encode_into(payload);
    return payload;
}

std::vector<Json> vectors_of(std::string_view kind) {
    std::vector<Json> vectors;
    for (const Json& vector : testing::load_vectors("vectors/video.json")) {
        if (vector.at("name").get<std::string>().starts_with(kind)) vectors.push_back(vector);
    }
    EXPECT_FALSE(vectors.empty());
    return vectors;
}

TEST(VideoChunk, MatchesTheTestVectors) {
    for (const Json& vector : vectors_of("VideoChunk")) {
        SCOPED_TRACE(vector.at("name").get<std::string>());
        Bytes payload = vector_bytes(vector.at("bytes"));
        Json fields = vector.value("fields", Json::object());
        if (vector.contains("error")) {
            auto chunk = VideoChunkPacket::decode(payload, fields.value("frame_flags", 0));
            ASSERT_FALSE(chunk);
            EXPECT_EQ(base::debug(chunk.error()), vector.at("error").get<std::string>());
            continue;
        }
        Bytes data = vector_bytes(fields.at("data"));
        VideoChunkHeader header{.codec = fields.at("codec"),
                                .monitor_id = fields.at("monitor_id"),
                                .frame_id = fields.at("frame_id"),
                                .frame_stamp = fields.at("frame_stamp"),
                                .encode_delta_min = fields.at("encode_delta_min"),
                                .encode_delta_max = fields.at("encode_delta_max"),
                                .frame_duration_us = fields.at("frame_duration_us"),
                                .coded_frame_bytes = fields.at("coded_frame_bytes"),
                                .offset = fields.at("offset"),
                                .chunk_bytes = static_cast<std::uint16_t>(data.size()),
                                .dependency_frame_id = fields.at("dependency_frame_id"),
                                .fec_flags = fields.at("fec_flags")};
        EXPECT_EQ(base::to_hex(encode({header, 0, data, {}})), vector.at("bytes").get<std::string>());
        auto decoded = VideoChunkPacket::decode(payload, fields.at("flags")).value();
        EXPECT_EQ(decoded.header, header);
        EXPECT_EQ(Bytes(decoded.data.begin(), decoded.data.end()), data);
        EXPECT_TRUE(decoded.end_of_frame());
    }
}

TEST(VideoChunk, RejectsFieldsOutOfRange) {
    const Bytes data(1);
    const VideoChunkHeader header{.frame_id = 1, .coded_frame_bytes = 10, .chunk_bytes = 1};
    struct Case {
        std::size_t at;
        std::uint8_t value;
        std::string_view expected;
    };
    for (const Case& c : {
             Case{0, 2, "InvalidSchemaVersion(2)"},
             Case{19, 1, "EncodeDeltaInverted"},
             Case{34, 0, "EncodedFrameZeroBytes"},
             Case{49, 1, "QualityLayerNotZero(1)"},
             Case{50, 0x01, "ReservedNotZero(1)"},
             Case{50, 0x80, "ReservedNotZero(128)"},
             Case{50, 0x8F, "ReservedNotZero(143)"},
             Case{50, 0x81, "accepted"},
             Case{50, 0xF2, "accepted"},
             Case{40, 2, "ChunkBytesMismatch { declared: 2, actual: 1 }"},
         }) {
        Bytes payload = encode({header, 0, data, {}});
        payload[c.at] = c.value;
        base::put_big_endian(&payload[51], base::crc32c(ByteView(payload).first(51)));
        auto chunk = VideoChunkPacket::decode(payload, Frame::kFlagKeyframe);
        EXPECT_EQ(chunk ? "accepted" : base::debug(chunk.error()), c.expected) << "byte " << c.at;
    }
    const Bytes empty = encode({{.frame_id = 1, .coded_frame_bytes = 10}, 0, ByteView(data).first(0), {}});
    EXPECT_EQ(base::debug(VideoChunkPacket::decode(empty, 0).error()), "ChunkBytesZero");
    EXPECT_EQ(base::debug(VideoChunkPacket::decode(ByteView(empty).first(54), 0).error()), "BufferTooSmall");
}

TEST(Packer, MatchesTheTestVectors) {
    Packer packer(VideoCodec::Vp8);
    Bytes encoded;
    std::optional<ChunkedFrame> frame;
    std::size_t seen = 0;
    for (const Json& vector : vectors_of("Packer")) {
        const Json& fields = vector.at("fields");
        std::size_t index = fields.at("chunk");
        SCOPED_TRACE(vector.at("name").get<std::string>() + " " + std::to_string(index));
        if (index == 0) {
            EXPECT_EQ(seen, frame ? frame->size() : 0);
            encoded = vector_bytes(fields.at("frame"));
            frame = packer.packetize_frame(encoded, fields.at("keyframe"), fields.at("frame_stamp")).value();
            seen = 0;
        }
        VideoChunkPacket chunk = (*frame)[index];
        Bytes payload = encode(chunk);
        EXPECT_EQ(chunk.frame_flags, fields.at("frame_flags").get<int>());
        EXPECT_EQ(base::to_hex(ByteView(payload).first(VideoChunkHeader::kLen)),
                  fields.at("header").get<std::string>());
        EXPECT_EQ(payload.size(), vector.at("length").get<std::size_t>());
        EXPECT_EQ(base::to_hex(crypto::default_suite().transcript_hash(payload)),
                  vector.at("sha256").get<std::string>());
        ++seen;
    }
    EXPECT_EQ(seen, frame->size());
}

TEST(Packer, AddsParityToPairsOfKeyframeChunks) {
    Packer packer(VideoCodec::H264);
    Bytes encoded(VideoChunkPacket::kMaxDataLen + 1, 0x11);
    encoded.back() = 0x33;
    auto frame = packer.packetize_frame(encoded, true, 0).value();
    ASSERT_EQ(frame.size(), 3u);
    EXPECT_TRUE(frame[1].end_of_frame());
    EXPECT_FALSE(frame[2].end_of_frame());
    Bytes parity(encode(frame[2]));
    EXPECT_EQ(parity.size(), VideoChunkHeader::kLen + VideoChunkPacket::kMaxDataLen);
    EXPECT_EQ(parity[VideoChunkHeader::kLen], 0x11 ^ 0x33);
    EXPECT_EQ(parity[VideoChunkHeader::kLen + 1], 0x11);
}

TEST(Packer, RequiresAKeyframeFirst) {
    Packer packer(VideoCodec::Vp9, 7);
    Bytes encoded(10);
    EXPECT_EQ(base::debug(packer.packetize_frame({}, true, 0).error()), "EncodedFrameZeroBytes");
    EXPECT_EQ(base::debug(packer.packetize_frame(encoded, false, 0).error()),
              "NonKeyframeBeforeFirstKeyframe");
    // the rejected frame has used the id 7
    EXPECT_EQ(packer.packetize_frame(encoded, true, 0)->frame_id(), 8u);
    EXPECT_EQ(packer.packetize_frame(encoded, false, 0)->header().dependency_frame_id, 8u);
}

}  // namespace
}  // namespace quillomar::protocol
