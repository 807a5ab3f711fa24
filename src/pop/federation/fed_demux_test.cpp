#include "pop/federation/fed_demux.h"

#include <gmock/gmock.h>

#include "base/testing/loopback.h"
#include "transport/testing/keys.h"

namespace quillomar::pop {
namespace {

using namespace protocol::tunnel;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::VariantWith;

/// A relay at one end of a tunnel. The test controls the other end.
class FedDemuxTest : public ::testing::Test {
 protected:
    std::vector<protocol::TunnelFrame> sent() {
        std::vector<protocol::TunnelFrame> frames;
        while (auto out = streams.next_frame(now)) {
            auto frame = protocol::decode_tunnel_body(ByteView(out->frame).subspan(4)).value();
            if (!std::holds_alternative<Credit>(frame)) frames.push_back(std::move(frame));
        }
        return frames;
    }
    std::vector<protocol::TunnelFrame> after(const protocol::TunnelFrame& frame) {
        streams.receive(protocol::encode_tunnel_frame(frame).value(), now);
        while (auto event = streams.next_event(now)) demux.handle(*std::move(event), now);
        return sent();
    }
    std::vector<protocol::TunnelFrame> after_opening(Bytes message) {
        next_id += 2;
        after(Open{next_id, StreamKind::Pending, 1, 0});
        after(Credit{next_id, 1000});
        return after(Data{next_id, std::move(message)});
    }
    bool refused(const std::vector<protocol::TunnelFrame>& answers) const {
        return answers == std::vector<protocol::TunnelFrame>{Close{next_id, 3}};
    }

    /// Sends a controller's request and returns the id of its stream.
    std::uint32_t ask() { return ask_from(client.local_address().value(), 1).value(); }
    EntryAttempt attempt_of(const base::SocketAddress& source, std::uint64_t host_number) const {
        return {{host_number, host.device_id, controller.public_key, {}, {}, {}}, std::nullopt, source, now};
    }
    std::optional<std::uint32_t> ask_from(const base::SocketAddress& source, std::uint64_t host_number) {
        demux.handle(tunnel_command::OpenAttempt{attempt_of(source, host_number)}, now);
        for (const auto& frame : sent()) {
            if (const auto* open = std::get_if<Open>(&frame)) return open->stream_id;
        }
        return std::nullopt;
    }
    bool client_heard() const {
        std::array<std::uint8_t, 1500> buffer;
        return client.try_receive_from(buffer).has_value();
    }
    static Bytes answer_of(const char* region) {
        return protocol::encode_fed_home_reply_v1({{}, region, address, true}).value();
    }

    static inline const base::SocketAddress address{base::IpAddress::v4(8, 8, 8, 8), 21230};

    const transport::DeviceIdentity host = testing::identity_of(testing::seed(1));
    const transport::DeviceIdentity controller = testing::identity_of(testing::seed(2));
    const std::uint64_t connection_id = crypto::derive_connection_id(host.device_id).value();
    const base::UdpSocket client = testing::loopback_socket();
    const base::UdpSocket socket = testing::loopback_socket();

    HostBindings bindings;
    TcpRelay tcp;
    FedHosts hosts{{"SG", address}, bindings};
    EntryAttempts entry;
    HomeStatusLedger ledger{{}};
    TunnelConnections connections;
    const FederationTables tables{hosts,  tcp, entry, ledger, nullptr, connections, socket, testing::seed(9),
                                  address};

    Instant now = base::monotonic_now();
    std::uint32_t next_id = 0;
    TunnelStreams streams{TunnelRole::Dialling, now};
    base::Poller poller;
    SplicedLegs legs{streams, poller};
    FedDemux demux{tables, std::make_shared<TunnelConnectionHandle>("HK"), streams, legs, now};
};

TEST_F(FedDemuxTest, RejectsInvalidAttempts) {
    EXPECT_TRUE(refused(after_opening({1, 2, 3})));
    const protocol::FedAttemptOpen open{connection_id, host.device_id, controller.public_key, {}, "HK", {}};
    const Bytes message = protocol::encode_fed_attempt_open_v1(open).value();
    EXPECT_TRUE(refused(after_opening(message)));

    bindings.bind(connection_id, host.public_key, TrustedControllers{{controller.public_key}});
    EXPECT_THAT(after_opening(message), ElementsAre(VariantWith<Data>(::testing::_)));
    EXPECT_TRUE(refused(after(Data{next_id, Bytes(64)})));
    EXPECT_THAT(after(Data{next_id, Bytes(64)}), IsEmpty());
}

TEST_F(FedDemuxTest, AcceptsAnswersOnlyForTheTunnelsRegion) {
    const std::uint32_t stream = ask();
    after(Credit{stream, 1000});
    after(Data{stream, {1, 2, 3}});
    after(Data{stream, answer_of("CN")});
    EXPECT_FALSE(client_heard());
    after(Data{stream, answer_of("HK")});
    EXPECT_TRUE(client_heard());
    after(Data{stream, answer_of("HK")});
    EXPECT_FALSE(client_heard());
}

TEST_F(FedDemuxTest, OneAddressDoesntBlockOthers) {
    const base::SocketAddress greedy{base::IpAddress::v4(203, 0, 113, 9), 1};
    const std::uint32_t first = ask();
    for (std::uint64_t number = 0; number < 200; ++number) EXPECT_TRUE(ask_from(greedy, 10 + number / 8));
    for (int i = 0; i < 20; ++i) EXPECT_TRUE(ask_from(greedy, 1));  // all of them for the same host
    EXPECT_TRUE(ask_from(client.local_address().value(), 1));
    EXPECT_TRUE(ask_from(client.local_address().value(), 2));
    after(Credit{first, 1000});
    after(Data{first, answer_of("HK")});
    EXPECT_TRUE(client_heard());
}

TEST_F(FedDemuxTest, DoesntSendAnAttemptWhenTheTunnelIsFull) {
    const base::SocketAddress greedy{base::IpAddress::v4(203, 0, 113, 9), 1};
    while (ask_from(greedy, 1)) continue;  // the peer doesn't confirm the ends
    demux.handle(tunnel_command::OpenAttempt{attempt_of(greedy, 1)}, now);
    EXPECT_THAT(sent(), IsEmpty());
}

TEST_F(FedDemuxTest, AbandonsUnansweredAttempts) {
    const std::uint32_t stream = ask();
    after(Credit{stream, 1000});
    demux.check_timers(now + 3s);
    EXPECT_THAT(sent(), IsEmpty());
    demux.check_timers(now + 3001ms);
    EXPECT_THAT(sent(), ElementsAre(protocol::TunnelFrame(Close{stream, 1})));
    after(Data{stream, answer_of("HK")});
    EXPECT_FALSE(client_heard());
}

}  // namespace
}  // namespace quillomar::pop
