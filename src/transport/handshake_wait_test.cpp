#include "transport/handshake_wait.h"

#include <gtest/gtest.h>

#include <deque>

#include "protocol/handshake/handshake_chunks.h"
#include "transport/handshake_frames.h"

namespace quillomar::transport {
namespace {

using protocol::Frame;
using protocol::PayloadType;

constexpr std::uint64_t kConnection = 7;
const protocol::CandidateNonce kNonce = {1};

/// Returns the scripted frames, then the error.
class Script : public FrameTransport {
 public:
    std::deque<DrainedFrame> frames;
    ConnectError error = connect_error::Io{base::IoError::bare(base::IoErrorKind::WouldBlock)};

    Outcome<ConnectError> send_frame(const Frame&) override { return {}; }
    std::unique_ptr<FrameSender> clone_sender() const override { return nullptr; }
    std::expected<bool, ConnectError> recv_frame_with_timeout(Frame&, Duration) override { return false; }
    std::expected<DrainedFrame, ConnectError> recv_frame_for_handshake_drain(Instant) override {
        if (frames.empty()) return fail(error);
        DrainedFrame frame = std::move(frames.front());
        frames.pop_front();
        return frame;
    }
};

Frame frame_of(PayloadType type, Bytes payload = {}, std::uint64_t connection_id = kConnection) {
    return handshake_frame(connection_id, type, 1, std::move(payload));
}

/// Returns the payload type that a wait for the HostHello ends with, or its error.
std::string wait_for_hello(Script& script) {
    HandshakeLink link{script, kConnection, 5s, {}};
    const auto frame = recv_expect_draining_stale_with_nonce(link, PayloadType::HsHostHello, &kNonce);
    return frame ? base::debug(frame->payload_type) : message(frame.error());
}

TEST(HandshakeWait, SkipsUpTo255Frames) {
    const Frame ping = frame_of(PayloadType::ControlPing);
    const std::pair<DrainedFrame, const char*> cases[] = {
        {ping, "stale frame(s), last got ControlPing"},
        {UnknownType{0x1eAB}, "stale frame(s), last got unknown payload_type 0x1eab"},
        {frame_of(PayloadType::HsChunk, Bytes(28)), "stray/undecodable frame(s), timed out"},
        {frame_of(PayloadType::HsCandidateFailed, {}, 8), "stale frame(s), last got HsCandidateFailed"},
        {frame_of(PayloadType::HsHelloRetryCookie, {1, 2}), "stale frame(s), last got HsHelloRetryCookie"},
        {frame_of(PayloadType::HsChunk, protocol::fragment_handshake_message(1, 0x1eAB, kNonce).value()[0]),
         "stale frame(s), last got unknown HsChunk inner payload_type 0x1eab"},
    };
    for (const auto& [unwanted, last] : cases) {
        Script script;
        script.frames.assign(255, unwanted);
        script.frames.push_back(frame_of(PayloadType::HsHostHello));
        EXPECT_EQ(wait_for_hello(script), "HsHostHello");
        script.frames.assign(256, unwanted);
        EXPECT_EQ(wait_for_hello(script),
                  std::string("rendezvous: expected HsHostHello, skipped 256 ") + last);
    }
}

TEST(HandshakeWait, FramesOfUnknownSendersDontEndIt) {
    Script script;
    script.frames.assign(1000, Stray{});
    script.frames.push_back(frame_of(PayloadType::HsHostHello));
    EXPECT_EQ(wait_for_hello(script), "HsHostHello");
}

TEST(HandshakeWait, UnexpectedMessagesEndItImmediately) {
    const std::pair<Frame, const char*> cases[] = {
        {frame_of(PayloadType::HsClientAuth), "rendezvous: expected HsHostHello, got HsClientAuth"},
        {frame_of(PayloadType::HsCandidateFailed), "authorization denied: host_authorization_denied"},
    };
    for (const auto& [frame, error] : cases) {
        Script script;
        script.frames = {Stray{}, frame, frame_of(PayloadType::HsHostHello)};
        EXPECT_EQ(wait_for_hello(script), error);
    }
}

TEST(HandshakeWait, ReportsHowTheTransportFailed) {
    Script script;
    script.frames = {Stray{}};
    EXPECT_EQ(wait_for_hello(script),
              "rendezvous: expected HsHostHello, skipped 1 stale frame(s), timed out");
    script.error =
        connect_error::Io{base::IoError::fixed(base::IoErrorKind::UnexpectedEof, "tcp stream closed")};
    EXPECT_EQ(wait_for_hello(script),
              "rendezvous: waiting for HsHostHello after skipping 0 stale frame(s): tcp stream closed");
    script.error = connect_error::Protocol{"frame decode failed"};
    EXPECT_EQ(wait_for_hello(script), "protocol: frame decode failed");
}

}  // namespace
}  // namespace quillomar::transport
