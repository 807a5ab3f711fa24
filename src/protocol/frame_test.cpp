#include "protocol/frame.h"

#include "protocol/testing/frame_vectors.h"

namespace quillomar::protocol {
namespace {

using testing::frame_of;
using testing::Json;
using testing::vector_bytes;

TEST(Frame, MatchesTheTestVectors) {
    for (const Json& vector : testing::load_vectors("vectors/frame.json")) {
        SCOPED_TRACE(vector.at("name").get<std::string>());
        if (vector.contains("error")) {
            auto frame = Frame::decode(vector_bytes(vector.at("bytes")));
            ASSERT_FALSE(frame);
            EXPECT_EQ(base::debug(frame.error()), vector.at("error").get<std::string>());
            continue;
        }
        Frame frame = frame_of(vector.at("fields"));
        Bytes encoded = frame.encode().value();
        if (vector.contains("bytes")) {
            EXPECT_EQ(base::to_hex(encoded), vector.at("bytes").get<std::string>());
        } else {
            EXPECT_EQ(encoded.size(), vector.at("length").get<std::size_t>());
        }
        EXPECT_EQ(Frame::decode(encoded).value(), frame);
    }
}

TEST(Frame, RejectsPayloadsTooLargeForOnePacket) {
    Frame frame;
    frame.payload.resize(Frame::kMaxLen - Frame::kHeaderLen);
    EXPECT_TRUE(frame.fits_one_packet());
    frame.payload.push_back(0);
    EXPECT_FALSE(frame.fits_one_packet());
    EXPECT_EQ(base::debug(frame.encode()), "Err(PacketTooLarge { actual: 1401 })");

    frame.payload.clear();
    frame.extensions = {{0x0004, Bytes(508)}};
    EXPECT_TRUE(Frame::decode(frame.encode().value()));
    frame.extensions[0].value.push_back(0);
    EXPECT_EQ(base::debug(frame.encode()), "Err(ExtensionOverflow { actual: 513 })");
}

TEST(Frame, RejectsLengthsBeyondThePacket) {
    const Bytes smallest = Frame{}.encode().value();
    auto decode = [&](std::size_t size, std::uint16_t extensions_len) {
        Bytes datagram = smallest;
        datagram.resize(size);
        base::put_big_endian(&datagram[38], extensions_len);
        return base::debug(Frame::decode(datagram));
    };
    EXPECT_EQ(decode(1401, 0), "Err(PacketTooLarge { actual: 1401 })");
    EXPECT_EQ(decode(1400, 513), "Err(ExtensionOverflow { actual: 513 })");
    EXPECT_EQ(decode(61, 4), "Err(TruncatedExtension)");
    EXPECT_EQ(decode(61, 3), "Err(TruncatedExtension)");
    EXPECT_EQ(decode(61, 0), "Err(TruncatedPayload)");
}

TEST(Frame, ReportsUnknownTypesBeforeDecoding) {
    Bytes datagram = Frame{}.encode().value();
    EXPECT_FALSE(unknown_payload_type(datagram));
    datagram[0] = 0;
    datagram[37] = 30;
    EXPECT_TRUE(unknown_payload_type(datagram));
    EXPECT_FALSE(unknown_payload_type(ByteView(datagram).first(57)));
}

TEST(Frame, ReusedBuffersKeepNoOldData) {
    Frame reused;
    reused.extensions = {{2, {1, 2}}, {4, {3}}};
    reused.payload = {1, 2, 3};
    Frame next;
    next.extensions = {{4, {9}}};
    ASSERT_TRUE(Frame::decode_into(reused, next.encode().value()));
    EXPECT_EQ(reused, next);
}

}  // namespace
}  // namespace quillomar::protocol
