#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <optional>

#include "base/testing/eventually.h"
#include "base/testing/loopback.h"
#include "client/session/session.h"
#include "protocol/control/test_delay.h"
#include "protocol/video/video_repair_history.h"
#include "transport/testing/keys.h"

namespace quillomar::testing {

/// The host's side of a running session, on a real socket. The test sends and checks its messages.
class LiveHost {
 public:
    using Channel = protocol::Channel;
    using Frame = protocol::Frame;
    using PayloadType = protocol::PayloadType;

    static constexpr std::uint64_t kConnectionId = 0x1234;

    /// Returns the client's side of the connection, as after a successful handshake.
    template <typename Transport = transport::UdpFrameTransport>
    client::EstablishedConnection connection() {
        auto mine = std::make_shared<base::UdpSocket>(loopback_socket());
        (void)mine->set_receive_buffer(4 << 20);  // like the real socket
        client_ = mine->local_address().value();
        return {.transport = std::make_unique<Transport>(std::move(mine), socket_.local_address().value()),
                .keys = {session(transport::Direction::ControllerToHost),
                         session(transport::Direction::HostToController)},
                .connection_id = kConnectionId,
                .host_id = "0123456789abcdef0123456789abcdef"};
    }

    /// Returns only the client's sending side, for tests that don't need a running session.
    client::OutboundArbiter outbound() {
        client::EstablishedConnection made = connection();
        return client::OutboundArbiter::spawn(made.transport->clone_sender(), std::move(made.keys.to_host),
                                              made.connection_id)
            .value();
    }

    /// Returns true for frames of the host that the network loses.
    std::function<bool(const Frame&)> loses = [](const Frame&) { return false; };

    void send(PayloadType type, ByteView payload, Channel channel = Channel::Control) {
        Frame frame;
        frame.payload_type = type;
        frame.channel = channel;
        if (channel == Channel::File) frame.stream_id = Frame::kFileStream;
        frame.payload.assign(payload.begin(), payload.end());
        send(std::move(frame));
    }

    void send_chunk(const protocol::VideoChunkPacket& chunk, std::uint64_t sent_us) {
        Frame frame;
        frame.channel = Channel::Video;
        frame.stream_id = Frame::kVideoStream;
        frame.payload_type = PayloadType::VideoChunk;
        frame.flags = chunk.frame_flags;
        frame.timestamp_us = sent_us;
        frame.payload.resize(chunk.encoded_len());
        chunk.encode_into(frame.payload);
        send(std::move(frame));
    }

    void send(Frame frame) {
        frame.connection_id = kConnectionId;
        frame.session_marker = Frame::kMarkerV2;
        frame.seq = to_client_.next_send_seq(frame.channel);
        const bool lost = loses(frame);
        ASSERT_TRUE(to_client_.encrypt_frame(frame));
        if (!lost) send_raw(frame.encode().value());
    }
    void send_raw(ByteView datagram) { ASSERT_TRUE(socket_.send_to(datagram, client_)); }

    /// Returns the client's next frame, decrypted, or std::nullopt after the timeout.
    std::optional<Frame> receive(Duration timeout = kTimeout) {
        std::array<std::uint8_t, Frame::kMaxLen> buffer;
        auto received = socket_.receive_from(buffer, base::monotonic_now() + timeout);
        if (!received) return std::nullopt;
        Frame frame = Frame::decode(ByteView(buffer).first(received->size)).value();
        EXPECT_TRUE(from_client_.decrypt_frame(frame));
        return frame;
    }
    /// Returns the client's next frame of this type. Ignores all others.
    std::optional<Frame> receive(PayloadType type, Duration timeout = kTimeout) {
        const Instant deadline = base::monotonic_now() + timeout;
        while (auto frame = receive(deadline - base::monotonic_now())) {
            if (frame->payload_type == type) return frame;
        }
        return std::nullopt;
    }

 private:
    base::UdpSocket socket_ = loopback_socket();
    base::SocketAddress client_;
    transport::ChannelCipher to_client_ = session(transport::Direction::HostToController);
    transport::ChannelCipher from_client_ = session(transport::Direction::ControllerToHost);
};

}  // namespace quillomar::testing
