#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "host/link/session_link.h"
#include "transport/testing/keys.h"

namespace quillomar::testing {

/// A running session without a handshake, threads or a network. Keeps what the host sends until the test
/// reads it.
struct MemorySession {
    using Frame = protocol::Frame;

    /// Returns the next frame that the host has sent, decrypted.
    std::optional<Frame> next_sent(Instant deadline) {
        const auto next = outbox->next(deadline);
        const auto* packet = std::get_if<Bytes>(&next);
        if (!packet) return std::nullopt;
        Frame frame = Frame::decode(*packet).value();
        EXPECT_TRUE(to_controller.decrypt_frame(frame));
        return frame;
    }
    /// Returns the frames that the host has sent since the last call.
    std::vector<Frame> sent() {
        std::vector<Frame> frames;
        while (auto frame = next_sent(base::monotonic_now())) frames.push_back(*std::move(frame));
        return frames;
    }
    /// Returns the payload of the only frame that the host has sent. Expects that it has this type.
    Bytes sent_one(protocol::PayloadType type) {
        auto frames = sent();
        EXPECT_EQ(frames.size(), 1U);
        if (frames.empty()) return {};
        EXPECT_EQ(frames.front().payload_type, type);
        return std::move(frames.front().payload);
    }

    /// Returns a frame that is encrypted as if the controller had sent it.
    Frame from_controller(protocol::PayloadType type, Bytes payload,
                          protocol::Channel channel = protocol::Channel::Control) {
        Frame frame;
        frame.connection_id = link.connection_id;
        frame.channel = channel;
        frame.payload_type = type;
        frame.payload = std::move(payload);
        frame.seq = to_host.next_send_seq(channel);
        EXPECT_TRUE(to_host.encrypt_frame(frame));
        return frame;
    }

    std::shared_ptr<host::TcpOutbox> outbox = std::make_shared<host::TcpOutbox>();
    host::HostSocket listener{{}, host::TcpOutboxSender(outbox), std::make_shared<host::RouterInbox>()};
    host::SessionLink link{listener,
                           session(transport::Direction::HostToController),
                           session(transport::Direction::ControllerToHost),
                           {},
                           9};
    transport::ChannelCipher to_controller = session(transport::Direction::HostToController);
    transport::ChannelCipher to_host = session(transport::Direction::ControllerToHost);
};

}  // namespace quillomar::testing
