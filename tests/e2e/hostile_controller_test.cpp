#include "client/connect/udp_handshake.h"
#include "crypto/identifiers.h"
#include "fixture.h"
#include "protocol/testing/hostile_messages.h"

namespace quillomar::e2e {
namespace {

/// A controller that the host trusts, but that sends arbitrary messages.
class MaliciousController {
 public:
    MaliciousController(const std::string& host_id, const std::string& address)
        : connection_id_(crypto::derive_connection_id(host_id).value()) {
        client::ConnectParams params;
        params.host_id = host_id;
        params.direct_address = base::SocketAddress::parse(address);
        params.timeout = testing::kTimeout;  // a busy host first handles the messages of the previous session
        std::ranges::fill(params.device_signing_key.mutable_view(), std::uint8_t{1});
        const transport::DeviceKeySigner signer(params.device_signing_key);
        client::ConnectionAttempt approach{params, signer, connection_id_,
                                           client::open_socket(params).value()};
        auto keys = client::run_udp_handshake(approach, *params.direct_address, params.timeout);
        if (!keys) return;
        keys_ = std::move(*keys);
        transport_.emplace(approach.socket, *params.direct_address);
    }
    bool admitted() const { return transport_.has_value(); }

    void send(protocol::Frame frame) {
        frame.connection_id = connection_id_;
        frame.seq = keys_->to_host.next_send_seq(frame.channel);
        if (keys_->to_host.encrypt_frame(frame) && frame.fits_one_packet())
            (void)transport_->send_frame(frame);
    }

 private:
    std::uint64_t connection_id_;
    std::optional<transport::ControllerSessions> keys_;
    std::optional<transport::UdpFrameTransport> transport_;
};

using HostileController = HostTest;

TEST_F(HostileController, DoesntHarmTheHost) {
    testing::HostileMessages messages;
    for (int session = 0; session < 5; ++session) {
        MaliciousController malicious(host_id, address);
        ASSERT_TRUE(malicious.admitted()) << session;
        for (int i = 0; i < 1500; ++i) {
            malicious.send(messages.next());
            if (i % 20 == 0) std::this_thread::sleep_for(1ms);
        }
        protocol::Frame goodbye;
        goodbye.payload_type = protocol::PayloadType::ControlClose;
        malicious.send(goodbye);
    }
    std::optional<RemoteControl> controller;
    // A busy host first handles the messages of the previous session.
    const Instant end = base::monotonic_now() + testing::kTimeout;
    do {
        controller.emplace(host_id, address, key(1));
    } while (controller->connect_result != "ok" && base::monotonic_now() < end);
    ASSERT_EQ(controller->connect_result, "ok");
    window.emplace(kWidth, kHeight);  // a new window, which hasn't received any of the earlier input
    controller->execute("text in order");
    EXPECT_EQ(window->typed(8), "in order");
}

}  // namespace
}  // namespace quillomar::e2e
