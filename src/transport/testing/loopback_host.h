#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <functional>
#include <optional>
#include <vector>

#include "protocol/handshake/auth_password.h"
#include "transport/frame_transport.h"
#include "transport/handshake_frames.h"
#include "transport/host_handshake.h"
#include "transport/testing/keys.h"

namespace quillomar::testing {

using namespace transport;

/// A host that answers a controller's handshake on the same thread. All frames are encoded and decoded.
/// `network` receives what the host sends and returns what arrives, so it can corrupt, repeat, delay and
/// forge frames.
class LoopbackHost : public FrameTransport {
 public:
    using Frame = protocol::Frame;
    using PayloadType = protocol::PayloadType;

    DeviceIdentity identity = identity_of(seed(1));
    std::uint64_t connection_id = crypto::derive_connection_id(identity.device_id).value();
    Bytes cookie = Bytes(99, 0xCC);
    protocol::RetryNonce retry_nonce{};
    std::vector<crypto::Ed25519PublicKey> trusted;
    std::optional<std::string> password;
    std::optional<Bytes> password_result;  ///< overrides the answer to a password
    const crypto::CryptoSuite* suite = &crypto::default_suite();
    std::function<std::vector<Frame>(Frame)> network = [](Frame frame) {
        return std::vector{std::move(frame)};
    };
    std::function<void(Frame&)> from_controller = [](Frame&) {};

    // Results
    std::optional<HostHandshake> handshake;
    std::optional<HostHandshake::Judgement> judgement;
    std::optional<HostHandshake::Sessions> sessions;
    std::deque<Frame> arrived;

    Outcome<ConnectError> send_frame(const Frame& sent) override {
        Frame frame = Frame::decode(sent.encode().value()).value();
        from_controller(frame);
        if (frame.payload_type == PayloadType::HsClientHello) on_client_hello(frame);
        if (frame.payload_type == PayloadType::HsClientAuth) on_client_auth(frame);
        if (frame.payload_type == PayloadType::AuthPassword) on_password(frame);
        return {};
    }

    std::expected<DrainedFrame, ConnectError> recv_frame_for_handshake_drain(Instant) override {
        if (arrived.empty()) {
            return fail(connect_error::Io{base::IoError::fixed(base::IoErrorKind::TimedOut, "nothing came")});
        }
        Frame frame = std::move(arrived.front());
        arrived.pop_front();
        return frame;
    }

    std::unique_ptr<FrameSender> clone_sender() const override { return nullptr; }
    std::expected<bool, ConnectError> recv_frame_with_timeout(Frame&, Duration) override { return false; }

    Outcome<std::string> reply(const Frame& frame) {
        for (Frame& one : network(Frame::decode(frame.encode().value()).value()))
            arrived.push_back(std::move(one));
        return {};
    }

 private:
    void on_client_hello(const Frame& frame) {
        const auto hello = protocol::parse_client_hello_v3(frame.payload).value();
        if (hello.cookie.empty()) {
            reply(handshake_frame(
                      connection_id, PayloadType::HsHelloRetryCookie, 1,
                      protocol::encode_hello_retry_v2(hello.candidate_nonce, retry_nonce, cookie).value()))
                .value();
            return;
        }
        EXPECT_EQ(hello.cookie, cookie);
        handshake = HostHandshake::answer(hello, frame.connection_id, identity, *suite).value();
        send_handshake_chunked([this](const Frame& one) { return reply(one); }, PayloadType::HsHostHello, 1,
                               handshake->host_hello(), connection_id)
            .value();
    }

    void on_client_auth(const Frame& frame) {
        judgement = handshake->judge(frame.payload, trusted, password.has_value()).value();
        if (!handshake->accept(frame.payload, judgement->verdict)) {
            reply(handshake_frame(connection_id, PayloadType::HsCandidateFailed, 4, {})).value();
            return;
        }
        const Bytes host_auth = handshake->host_auth().value();
        const Bytes finished = handshake->finished().value();
        sessions = handshake->derive_sessions().value();
        reply(handshake_frame(connection_id, PayloadType::HsHostAuth, 2, host_auth)).value();
        reply(handshake_frame(connection_id, PayloadType::HsFinished, 3, finished)).value();
    }

    void on_password(Frame& frame) {
        using Code = protocol::AuthPasswordResult::Code;
        ASSERT_TRUE(sessions->receive.decrypt_frame(frame));
        const auto submit = protocol::parse_auth_password_submit(frame.payload).value();
        const bool right = text_of(submit.password) == password;
        Frame answer;
        answer.connection_id = connection_id;
        answer.payload_type = PayloadType::AuthPassword;
        answer.seq = sessions->send.next_send_seq(protocol::Channel::Control);
        answer.payload = password_result.value_or(
            protocol::encode_auth_password_result({right ? Code::Accepted : Code::Denied}));
        ASSERT_TRUE(sessions->send.encrypt_frame(answer));
        if (right) handshake->accept_password();
        reply(answer).value();
    }
};

}  // namespace quillomar::testing
