#include "protocol/audio/audio_packets.h"

#include "base/crc32c.h"
#include "base/testing/vectors.h"
#include "crypto/suite.h"

namespace quillomar::protocol {
namespace {

using testing::Json;
using testing::vector_bytes;

AudioOpusPacket packet_of(const Json& fields) {
    auto packet = AudioOpusPacket::captured(fields.at("sequence"), fields.at("capture_time_us"),
                                            vector_bytes(fields.at("opus")));
    packet.channels = fields.value("channels", packet.channels);
    packet.frame_duration_code = fields.value("frame_duration_code", packet.frame_duration_code);
    packet.deadline_us = fields.value("deadline_us", packet.deadline_us);
    packet.frame_duration_us = fields.value("frame_duration_us", packet.frame_duration_us);
    packet.audio_word = fields.value("audio_word", packet.audio_word);
    packet.audio_extra = fields.value("audio_extra", packet.audio_extra);
    packet.audio_flags = fields.value("audio_flags", packet.audio_flags);
    return packet;
}

TEST(AudioOpusPacket, MatchesTheTestVectors) {
    for (const Json& vector : testing::load_vectors("vectors/audio.json")) {
        SCOPED_TRACE(vector.at("name").get<std::string>());
        if (vector.contains("error")) {
            auto packet = AudioOpusPacket::decode(vector_bytes(vector.at("bytes")));
            ASSERT_FALSE(packet);
            std::string error = base::debug(packet.error());
            EXPECT_EQ(error.substr(0, error.find_first_of(" (")), vector.at("error").get<std::string>());
            continue;
        }
        AudioOpusPacket packet = packet_of(vector.at("fields"));
        Bytes encoded = packet.encode().value();
        if (vector.contains("bytes")) {
            EXPECT_EQ(base::to_hex(encoded), vector.at("bytes").get<std::string>());
        } else {
            EXPECT_EQ(encoded.size(), vector.at("length").get<std::size_t>());
            EXPECT_EQ(base::to_hex(crypto::default_suite().transcript_hash(encoded)),
                      vector.at("sha256").get<std::string>());
        }
        EXPECT_EQ(AudioOpusPacket::decode(encoded).value(), packet);
    }
}

TEST(AudioOpusPacket, ChecksLengthsAndDurations) {
    auto encode = [](std::size_t length) {
        return base::debug(AudioOpusPacket::captured(1, 2, Bytes(length)).encode());
    };
    EXPECT_EQ(encode(0), "Err(EmptyOpusPacket)");
    EXPECT_EQ(encode(1296), "Err(PacketTooLarge(1401))");
    EXPECT_EQ(encode(70000), "Err(OpusPacketTooLarge(70000))");

    auto packet = AudioOpusPacket::captured(1, 2, {1, 2});
    for (std::uint32_t duration : {19'999, 20'001}) {
        packet.frame_duration_us = duration;
        EXPECT_TRUE(AudioOpusPacket::decode(packet.encode().value()));
    }
    packet.frame_duration_us = 19'998;
    Bytes encoded = packet.encode().value();
    EXPECT_EQ(base::debug(AudioOpusPacket::decode(encoded)),
              "Err(DurationCodeMismatch { code: 4, expected: 20000, declared: 19998 })");

    packet.frame_duration_us = 20'000;
    encoded = packet.encode().value();
    encoded.push_back(0);
    EXPECT_EQ(base::debug(AudioOpusPacket::decode(encoded)),
              "Err(OpusBytesMismatch { declared: 2, actual: 3 })");
}

TEST(AudioComfortNoise, CarriesItsSeed) {
    Bytes encoded = AudioComfortNoise{{0xAB, 0xCD, 0xEF}}.encode().value();
    EXPECT_EQ(base::to_hex(ByteView(encoded).first(26)),
              "01010000000000000064000000000000c35000004e2000100300");
    EXPECT_EQ(base::ByteReader(ByteView(encoded).subspan(26)).u32(),
              base::crc32c(ByteView(encoded).first(26)));
    EXPECT_EQ(base::to_hex(ByteView(encoded).subspan(30)), "abcdef");
    EXPECT_EQ(AudioComfortNoise{Bytes(32)}.encode()->size(), 62u);
    EXPECT_EQ(base::debug(AudioComfortNoise{Bytes(33)}.encode()), "Err(SeedBytesTooLarge(33))");
    EXPECT_EQ(base::debug(AudioComfortNoise{Bytes(300)}.encode()), "Err(SeedBytesTooLarge(255))");
}

}  // namespace
}  // namespace quillomar::protocol
