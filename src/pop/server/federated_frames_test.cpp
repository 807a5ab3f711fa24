/*
 * Drives FederatedFrames with real UDP sockets on the loopback interface and a federation stub
 * that returns the same record for each connection. A step passes in one frame from a chosen
 * source and checks whether it arrives at a chosen socket. The steps build on each other, because
 * earlier frames set up the routes for later ones. The time given to the code is a member that the
 * tests advance by hand, while receiving uses the real clock.
 */
#include "pop/server/federated_frames.h"

#include <gtest/gtest.h>

#include "base/testing/eventually.h"
#include "pop/testing/relay_state.h"

namespace quillomar::pop {
namespace {

using protocol::PayloadType;

/// A federation that knows one host in another region.
class RemoteHostFederation final : public Federation {
 public:
    bool has_peers() const override { return true; }
    const protocol::PeerRecord* find(std::uint64_t) const override { return &record; }
    bool uses_tunnel(const protocol::PeerRecord&, Instant) const override { return tunnel; }

    protocol::PeerRecord record;
    bool tunnel = false;
};

class FederatedFramesTest : public ::testing::Test {
 protected:
    static constexpr std::uint64_t kConnection = 7;

    FederatedFramesTest() {
        // Must differ from the server's own region, or no client would count as a controller.
        relay.federation.record.pop_region = "HK";
        // The home relay is recognised by IP and port, so the record needs the port that the
        // socket really got.
        relay.federation.record.relay_addr = home.local_address().value();
    }

    // Gives each client an IP of its own, because the code tells controllers from the home relay
    // by IP, not by port.
    static base::UdpSocket client_at(std::uint8_t number) {
        return base::UdpSocket::bind({base::IpAddress::v4(127, 0, 0, number), 0}).value();
    }
    static Bytes hello(std::uint8_t number) {
        return frame(PayloadType::HsClientHello,
                     protocol::build_client_hello_v3({number}, {}, {}, {}).value());
    }
    // The tag takes 8 bytes, the number is the ninth, and padding fills the payload up to 40.
    static Bytes host_hello(std::uint8_t number) {
        Bytes payload = to_bytes(bytes_of("ZQ-HH-v2"));
        payload.push_back(number);
        payload.resize(40);
        return frame(PayloadType::HsHostHello, payload);
    }
    static Bytes frame(PayloadType type, Bytes payload = {1}, std::uint16_t flags = 0) {
        protocol::Frame made;
        made.connection_id = kConnection;
        made.payload_type = type;
        made.payload = std::move(payload);
        made.flags = flags;
        return made.encode().value();
    }
    /// Returns a frame of a running session.
    static Bytes encrypted(PayloadType type) { return frame(type, {1}, protocol::Frame::kFlagEncrypted); }
    /// Returns true if a datagram from one socket is forwarded to the other.
    bool carries(const Bytes& datagram, const base::UdpSocket& from, const base::UdpSocket& to) {
        frames.handle(RelayedFrame::read(datagram).value(), from.local_address().value(), now);
        // Serves as an end marker: if it arrives first, nothing was forwarded, so a negative
        // result needs no timeout. This relies on loopback keeping the order of sending.
        const Bytes last = {0};
        EXPECT_TRUE(relay.socket.send_to(last, to.local_address().value()));
        const Bytes received = receive(to);
        if (received == last) return false;
        // The marker must follow directly, which shows that the frame was forwarded only once and
        // leaves the socket empty for the next step.
        EXPECT_EQ(receive(to), last);
        return received == datagram;
    }
    static Bytes receive(const base::UdpSocket& socket) {
        Bytes buffer(2000);
        buffer.resize(socket.receive_from(buffer, base::monotonic_now() + testing::kTimeout).value().size);
        return buffer;
    }

    const base::UdpSocket home = testing::loopback_socket();
    const base::UdpSocket client = client_at(2), unknown_peer = client_at(3);
    // Starts well after the zero point, so that default-constructed instants in the code lie in
    // the past.
    Instant now = Instant() + 1h;

    // Declared before frames, which refers to its context and must be destroyed first.
    testing::RelayState<RemoteHostFederation> relay;
    FederatedFrames frames{relay.context};
};

TEST_F(FederatedFramesTest, ClientHelloOpensTheRouteToTheHomeRelayAndBack) {
    // No ClientHello has come yet, so an input event opens no route.
    EXPECT_FALSE(carries(encrypted(PayloadType::InputEvent), client, home));
    EXPECT_TRUE(carries(hello(1), client, home));
    EXPECT_TRUE(carries(hello(2), unknown_peer, home)) << "the host decides";
    EXPECT_TRUE(carries(host_hello(1), home, client));
    EXPECT_TRUE(carries(frame(PayloadType::HsHostAuth), home, client));
    EXPECT_TRUE(carries(encrypted(PayloadType::InputEvent), client, home));
    EXPECT_TRUE(carries(encrypted(PayloadType::VideoChunk), home, client));
    EXPECT_FALSE(carries(encrypted(PayloadType::InputEvent), unknown_peer, home));
    EXPECT_FALSE(carries(hello(3), unknown_peer, home)) << "the controller is still active";

    // The video sent next must not count as a sign of life from the controller, or the new
    // ClientHello would be refused.
    now += 5s;
    EXPECT_TRUE(carries(encrypted(PayloadType::VideoChunk), home, client));
    EXPECT_TRUE(carries(hello(4), unknown_peer, home))
        << "the controller has crashed, and the host hasn't noticed yet";
}

TEST_F(FederatedFramesTest, SessionContinuesAfterARestart) {
    // With an empty route table, the host's frame has no destination. The controller's ping then
    // restores the route without a new handshake.
    EXPECT_FALSE(carries(encrypted(PayloadType::VideoChunk), home, client));
    EXPECT_TRUE(carries(encrypted(PayloadType::ControlPing), client, home));
    EXPECT_TRUE(carries(encrypted(PayloadType::ControlPing), home, client));
    // A ping from another address doesn't take over the session.
    EXPECT_FALSE(carries(encrypted(PayloadType::ControlPing), unknown_peer, home));
}

TEST_F(FederatedFramesTest, TunnelTakesPrecedenceOverUdp) {
    EXPECT_TRUE(carries(hello(1), client, home));
    EXPECT_TRUE(carries(host_hello(1), home, client));
    // The route was opened before, so the last check can show that the refusals removed it.
    relay.federation.tunnel = true;
    EXPECT_FALSE(carries(hello(1), client, home));
    EXPECT_FALSE(carries(encrypted(PayloadType::VideoChunk), home, client));
    relay.federation.tunnel = false;
    EXPECT_FALSE(carries(encrypted(PayloadType::VideoChunk), home, client)) << "the route is gone";
}

}  // namespace
}  // namespace quillomar::pop
