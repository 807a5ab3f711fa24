#include "pop/serve/federated_frames.h"

#include <gtest/gtest.h>

#include "base/testing/loopback.h"

namespace quillomar::pop {
namespace {

using protocol::PayloadType;

/// Knows one host, of another region.
class OneHostElsewhere final : public Federation {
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
        federation.record.pop_region = "HK";
        federation.record.relay_addr = home.local_address().value();
    }

    static base::UdpSocket client_at(std::uint8_t number) {
        return base::UdpSocket::bind({base::IpAddress::v4(127, 0, 0, number), 0}).value();
    }
    static Bytes hello() {
        return frame(PayloadType::HsClientHello, protocol::build_client_hello_v3({}, {}, {}, {}).value());
    }
    static Bytes frame(PayloadType type, Bytes payload = {1}) {
        protocol::Frame made;
        made.connection_id = kConnection;
        made.payload_type = type;
        made.payload = std::move(payload);
        return made.encode().value();
    }
    /// Whether a datagram that comes from one socket goes out to the other.
    bool carries(const Bytes& datagram, const base::UdpSocket& from, const base::UdpSocket& to) {
        frames.handle(RelayedFrame::read(datagram).value(), from.local_address().value(), now);
        const Bytes last = {0};
        EXPECT_TRUE(relay_socket.send_to(last, to.local_address().value()));
        const Bytes received = receive(to);
        if (received == last) return false;
        EXPECT_EQ(receive(to), last);
        return received == datagram;
    }
    static Bytes receive(const base::UdpSocket& socket) {
        Bytes buffer(2000);
        buffer.resize(socket.receive_from(buffer, base::monotonic_now() + 20s).value().size);
        return buffer;
    }

    const base::UdpSocket home = testing::loopback_socket(), relay_socket = testing::loopback_socket();
    const base::UdpSocket client = client_at(2), stranger = client_at(3);
    Instant now = Instant() + 1h;

    ServeSettings settings;
    base::Guarded<RelayTable> relay{RelayTable(1)};
    HostBindings bindings;
    ClientGrants grants;
    TcpRelay tcp;
    OneHostElsewhere federation;
    PushedMaterials materials;
    Admission admission;
    Reporter reporter;
    const ControlContext context{settings, relay_socket, relay,     bindings,  grants,
                                 tcp,      federation,   materials, admission, reporter};
    FederatedFrames frames{context};
};

TEST_F(FederatedFramesTest, AHelloOpensTheWayToTheHomeRelayAndBack) {
    EXPECT_FALSE(carries(frame(PayloadType::InputEvent), client, home));
    EXPECT_TRUE(carries(hello(), client, home));
    EXPECT_TRUE(carries(frame(PayloadType::InputEvent), client, home));
    EXPECT_TRUE(carries(frame(PayloadType::VideoChunk), home, client));
    EXPECT_FALSE(carries(frame(PayloadType::InputEvent), stranger, home));
    EXPECT_FALSE(carries(hello(), stranger, home)) << "the controller is still there";

    now += 300s;
    frames.forget_old(now);
    EXPECT_TRUE(carries(frame(PayloadType::VideoChunk), home, client));
    now += 300s + 1ns;
    frames.forget_old(now);
    EXPECT_FALSE(carries(frame(PayloadType::VideoChunk), home, client));
}

TEST_F(FederatedFramesTest, ARunningSessionKeepsItsWayFromANeighbourBehindItsAddress) {
    const base::UdpSocket neighbour = client_at(2);
    EXPECT_TRUE(carries(hello(), client, home));
    EXPECT_TRUE(carries(hello(), neighbour, home)) << "nothing runs yet";
    EXPECT_TRUE(carries(hello(), client, home));
    EXPECT_TRUE(carries(frame(PayloadType::HsHostAuth), home, client));
    now += 2900ms;
    EXPECT_FALSE(carries(hello(), neighbour, home));
    EXPECT_TRUE(carries(frame(PayloadType::InputEvent), client, home));
    now += 2900ms;
    EXPECT_FALSE(carries(hello(), neighbour, home));
    EXPECT_TRUE(carries(frame(PayloadType::VideoChunk), home, client));
    now += 100ms;
    EXPECT_TRUE(carries(hello(), neighbour, home)) << "the controller begins again";
}

TEST_F(FederatedFramesTest, WhoBeginsAllTheTimeKeepsNobodyElseOut) {
    for (int i = 0; i < 3; ++i) {
        EXPECT_TRUE(carries(hello(), client_at(3), home));  // each time from another port
        EXPECT_FALSE(carries(hello(), client, home));
        now += 900ms;
    }
    EXPECT_TRUE(carries(hello(), client, home));
    EXPECT_FALSE(carries(hello(), stranger, home));
    EXPECT_TRUE(carries(frame(PayloadType::HsHostAuth), home, client));
}

TEST_F(FederatedFramesTest, ATunnelTakesTheWayOverUdp) {
    EXPECT_TRUE(carries(hello(), client, home));
    federation.tunnel = true;
    EXPECT_FALSE(carries(hello(), client, home));
    EXPECT_FALSE(carries(frame(PayloadType::VideoChunk), home, client));
    federation.tunnel = false;
    EXPECT_FALSE(carries(frame(PayloadType::VideoChunk), home, client)) << "the route is gone";
}

}  // namespace
}  // namespace quillomar::pop
