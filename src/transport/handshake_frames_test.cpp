#include "transport/handshake_frames.h"

#include <gtest/gtest.h>

#include "protocol/handshake/handshake_chunks.h"

namespace quillomar::transport {
namespace {

using protocol::Frame;
using protocol::PayloadType;

std::vector<Frame> sent(PayloadType type, std::size_t length) {
    std::vector<Frame> frames;
    const FrameSend send = [&](const Frame& frame) {
        frames.push_back(frame);
        return Outcome<std::string>();
    };
    EXPECT_TRUE(send_handshake_chunked(send, type, 4, Bytes(length, 9), 77));
    return frames;
}

TEST(HandshakeFrames, OnlyALongHostHelloIsSplit) {
    const auto whole = sent(PayloadType::HsHostHello, 1342);
    ASSERT_EQ(whole.size(), 1u);
    EXPECT_EQ(whole[0].payload_type, PayloadType::HsHostHello);
    EXPECT_EQ(whole[0].encode().value().size(), Frame::kMaxLen);

    const auto cut = sent(PayloadType::HsHostHello, 1343);
    ASSERT_EQ(cut.size(), 2u);
    EXPECT_EQ(cut[1].payload_type, PayloadType::HsChunk);
    EXPECT_EQ(cut[1].seq, 4u);
    EXPECT_EQ(cut[1].connection_id, 77u);
    EXPECT_EQ(cut[1].session_marker, Frame::kMarkerV2);
    const auto last = protocol::HsChunkPacket::decode(cut[1].payload).value();
    EXPECT_EQ(last.message_id, protocol::HsChunkPacket::decode(cut[0].payload)->message_id);
    const auto other = sent(PayloadType::HsHostHello, 1344);
    EXPECT_NE(last.message_id, protocol::HsChunkPacket::decode(other[0].payload)->message_id);
    EXPECT_EQ(last.chunk_offset, 1314u);
    EXPECT_EQ(last.data.size(), 29u);

    EXPECT_EQ(sent(PayloadType::HsCandidateFailed, 1343).size(), 1u);
}

TEST(HandshakeFrames, StopAtTheFirstFailure) {
    int calls = 0;
    const FrameSend broken = [&](const Frame&) -> Outcome<std::string> {
        ++calls;
        return fail(std::string("gone"));
    };
    EXPECT_EQ(send_handshake_chunked(broken, PayloadType::HsHostHello, 1, Bytes(2000), 7).error(),
              "send chunked HsHostHello: gone");
    EXPECT_EQ(send_handshake_chunked(broken, PayloadType::HsCandidateFailed, 1, Bytes(18), 7).error(),
              "send HsCandidateFailed: gone");
    EXPECT_EQ(calls, 2);
}

}  // namespace
}  // namespace quillomar::transport
