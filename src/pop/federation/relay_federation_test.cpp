#include "pop/federation/relay_federation.h"

#include <gtest/gtest.h>

#include <future>

#include "base/testing/eventually.h"
#include "pop/federation/testing/region.h"
#include "protocol/relay/federated_reply.h"
#include "transport/testing/keys.h"

namespace quillomar::pop {
namespace {

using testing::kTimeout;
using testing::Region;

struct TcpPair {
    base::TcpStream ours, theirs;
};
TcpPair tcp_pair() {
    auto listener = base::TcpListener::bind(testing::kLoopback).value();
    auto ours = base::TcpStream::connect(listener.local_address().value()).value();
    return {std::move(ours), std::move(listener.accept().value().stream)};
}

std::string read_some(const base::TcpStream& stream) {
    std::array<std::uint8_t, 1000> buffer;
    const auto count = stream.read(buffer, base::monotonic_now() + kTimeout);
    return count ? std::string(text_of(ByteView(buffer).first(*count))) : "error";
}
std::string read_exactly(const base::TcpStream& stream, std::size_t size) {
    Bytes bytes(size);
    EXPECT_TRUE(stream.read_exact(bytes, base::monotonic_now() + kTimeout));
    return std::string(text_of(bytes));
}

/// The hosts' connections that wait at a relay.
class WaitingLegs final : public TcpRelay {
 public:
    static constexpr std::uint64_t kNonce = 5;

    /// Creates a connection and returns the host's end.
    base::TcpStream attach() {
        TcpPair pair = tcp_pair();
        leg_.set(std::make_shared<base::TcpStream>(std::move(pair.theirs)));
        return std::move(pair.ours);
    }

    std::optional<std::uint64_t> waiting_host(std::uint64_t) override {
        return leg_.get() ? std::optional(kNonce) : std::nullopt;
    }
    std::optional<WaitingHost> take_waiting_host(std::uint64_t, std::uint64_t attach_nonce) override {
        auto leg = leg_.change([](auto& waiting) { return std::exchange(waiting, nullptr); });
        if (!leg || attach_nonce != kNonce) return std::nullopt;
        return WaitingHost{std::move(*leg), nullptr};
    }

 private:
    base::Guarded<std::shared_ptr<base::TcpStream>> leg_;
};

struct Relay {
    static constexpr const char* kAddress = "8.8.8.8:21230";
    static inline const crypto::Secret32 kSigningKey = testing::seed(9);

    Relay(const Region& own, const Region& other)
        : federation({own.name(), address(), address(), {other.as_peer()}, own.secret(), kSigningKey}, socket,
                     bindings) {
        federation.start(tcp);
    }

    static base::SocketAddress address() { return base::SocketAddress::parse(kAddress).value(); }

    HostBindings bindings;
    WaitingLegs tcp;
    const base::UdpSocket socket = testing::loopback_socket();
    RelayFederation federation;
};

class RelayFederationTest : public ::testing::Test {
 protected:
    RelayFederationTest() {
        for (const Region* region : {&sg_, &hk_}) region->write_files(folder_);
        start_entry();
        start_home();
    }

    void start_entry() {
        sg_.set_environment(environment_, folder_);
        entry_.emplace(sg_, hk_);
    }
    void start_home() {
        hk_.set_environment(environment_, folder_);
        home_.emplace(hk_, sg_);
    }

    static protocol::PeerRecord record_of(const transport::DeviceIdentity& host, std::uint64_t generation) {
        const std::uint64_t id = crypto::derive_connection_id(host.device_id).value();
        protocol::PeerRecord record{
            protocol::peer_id_of(id), host.public_key, "HK", Relay::address(), std::nullopt, generation, {}};
        record.owner_signature =
            crypto::default_suite().ed25519_sign(host.secret_key, bytes_of(pop_peer_record_v2(record)));
        return record;
    }
    /// Passes a record from the home relay to the entry relay.
    void tell(const protocol::PeerRecord& record, Instant now) {
        EXPECT_TRUE(entry_->federation.handle_delta(bytes_of(encode_federation_delta(record)),
                                                    hk_.as_peer().address, now));
    }

    /// Registers the host at its home relay, and notifies the entry relay.
    void publish(std::uint64_t generation = 1) {
        home_->bindings.bind(connection_id_, host_.public_key, TrustedControllers{{controller_.public_key}});
        home_->federation.host_bound(host_.public_key);
        const protocol::PeerRecord record = record_of(host_, generation);
        home_->federation.host_published(connection_id_, record, base::monotonic_now());
        tell(record, base::monotonic_now());
    }

    /// Repeats the request, as controllers do, until the home relay has accepted it.
    std::optional<protocol::FederatedReply> ask() {
        protocol::ZqRv1FedRequest request{
            connection_id_, host_.device_id, controller_.public_key, {}, {}, {}};
        // a new socket, which receives no late answers to other requests
        const base::UdpSocket client = testing::loopback_socket();
        const base::SocketAddress source = client.local_address().value();
        std::optional<protocol::FederatedReply> reply;
        std::ignore = testing::eventually("the home relay's answer", [&] {
            ++request.candidate_nonce[0];
            auto cookie = entry_->federation.request(request, std::nullopt, source, base::monotonic_now());
            if (cookie) request.cookie = to_bytes(*cookie);
            std::array<std::uint8_t, 1500> buffer;
            const auto received = client.receive_from(buffer, base::monotonic_now() + 50ms);
            if (!received) return false;
            const auto pop_key = crypto::default_suite().ed25519_public_from_secret(Relay::kSigningKey);
            auto parsed = protocol::parse_fed_reply(ByteView(buffer).first(received->size),
                                                    {pop_key, base::unix_time_us(), std::nullopt});
            if (parsed) reply = *parsed;
            return reply.has_value();
        });
        return reply;
    }

    protocol::ZqRv1FedAttach prove(const protocol::FederatedReply& reply) const {
        protocol::TcpClientAuthorization authorization;
        authorization.controller_public_key = controller_.public_key;
        authorization.candidate_nonce = reply.candidate_nonce;
        authorization.challenge_nonce = reply.home_challenge_nonce;
        const Bytes preimage = tcp_client_candidate_authz_preimage_v2(
            {connection_id_, host_.device_id, "client", reply.home_region, reply.home_tcp_addr},
            authorization);
        return {connection_id_, reply.candidate_nonce,
                crypto::default_suite().ed25519_sign(controller_.secret_key, preimage)};
    }

    struct Session {
        std::future<void> relay;  ///< ends when both connections are closed
        base::TcpStream host, controller;
    };
    std::optional<Session> join() {
        base::TcpStream host = home_->tcp.attach();
        const auto reply = ask();
        if (!reply) return std::nullopt;
        auto leg = entry_->federation.redeem(prove(*reply));
        if (!leg) return std::nullopt;
        TcpPair pair = tcp_pair();
        auto over = std::make_shared<std::promise<void>>();
        leg->forward(std::move(pair.theirs), [over] { over->set_value(); });
        return Session{over->get_future(), std::move(host), std::move(pair.ours)};
    }
    static void expect_joined(const Session& session) {
        EXPECT_TRUE(session.controller.write_all(bytes_of("hello")));
        EXPECT_EQ(read_exactly(session.host, 5), "hello");
        EXPECT_TRUE(session.host.write_all(bytes_of("welcome")));
        EXPECT_EQ(read_exactly(session.controller, 7), "welcome");
    }
    static void expect_over(Session& session) {
        EXPECT_EQ(read_some(session.controller), "");
        EXPECT_EQ(read_some(session.host), "");
        EXPECT_EQ(session.relay.wait_for(kTimeout), std::future_status::ready);
    }

    testing::TemporaryFolder folder_;
    testing::ScopedEnvironment environment_;
    const Region sg_{"SG", 0}, hk_{"HK", 1};
    const transport::DeviceIdentity host_ = testing::identity_of(testing::seed(1));
    const transport::DeviceIdentity controller_ = testing::identity_of(testing::seed(2));
    const std::uint64_t connection_id_ = crypto::derive_connection_id(host_.device_id).value();
    std::optional<Relay> entry_, home_;
};

TEST_F(RelayFederationTest, ConnectsAControllerToAHostOfAnotherRegion) {
    publish();
    auto session = join();
    ASSERT_TRUE(session);
    expect_joined(*session);

    const std::string much(5'000'000, 'x');
    auto writer = base::Thread::start("host", [&] { EXPECT_TRUE(session->host.write_all(bytes_of(much))); });
    EXPECT_EQ(read_exactly(session->controller, much.size()), much);
    writer->join();

    EXPECT_TRUE(session->controller.write_all(bytes_of("last words")));
    session->controller.shut_down_writing();
    EXPECT_EQ(read_exactly(session->host, 10), "last words");
    expect_over(*session);
}

TEST_F(RelayFederationTest, ForgedHostsDontDelayKnownOnes) {
    publish(1);
    const transport::DeviceIdentity unknown_relay = testing::identity_of(testing::seed(3));
    protocol::PeerRecord forged = record_of(unknown_relay, 1);
    forged.generation = 2;
    const Instant now = base::monotonic_now() + 1min;
    for (int i = 0; i < 3000; ++i) tell(forged, now);
    tell(record_of(unknown_relay, 1), now);
    tell(record_of(host_, 2), now);
    EXPECT_EQ(entry_->federation.find(*crypto::derive_connection_id(unknown_relay.device_id)), nullptr);
    EXPECT_EQ(entry_->federation.find(connection_id_)->generation, 2u);
}

TEST_F(RelayFederationTest, SessionEndsWhenItsHostOrTunnelIsGone) {
    publish();
    auto left = join();
    ASSERT_TRUE(left);
    expect_joined(*left);
    home_->bindings.remove(connection_id_);
    home_->federation.host_left(connection_id_, host_.public_key);
    expect_over(*left);

    publish(2);
    auto cut = join();
    ASSERT_TRUE(cut);
    expect_joined(*cut);
    home_.reset();
    expect_over(*cut);

    start_home();
    publish(3);
    auto again = join();
    ASSERT_TRUE(again);
    expect_joined(*again);
    entry_.reset();
    expect_over(*again);
}

TEST_F(RelayFederationTest, MisbehavingPeerAffectsOnlyItsOwnTunnel) {
    publish();
    auto session = join();
    ASSERT_TRUE(session);

    const base::SocketAddress home = hk_.as_peer().address;
    const TunnelIdentity identity =
        load_tunnel_identity(sg_.certificate().certificate, sg_.certificate().key,
                             {load_pinned_certificate("HK", hk_.certificate().certificate, home).value()})
            .value();
    const auto ends_after = [&](ByteView bytes) {
        auto tls = TlsStream::establish(base::TcpStream::connect(home).value(), TunnelRole::Dialling,
                                        identity, identity.pinned_peers, base::monotonic_now() + kTimeout);
        if (!tls || !tls->try_write(bytes)) return false;
        std::array<std::uint8_t, 4096> buffer;
        return bool(testing::eventually("the end of the connection", [&] {
            auto count = tls->try_read(buffer);
            return count ? *count == 0 : count.error().kind() != base::IoErrorKind::WouldBlock;
        }));
    };
    EXPECT_TRUE(ends_after(Bytes(5, 0xFF)));
    EXPECT_TRUE(ends_after(Bytes{0, 0, 0, 1, 99}));

    std::vector<base::TcpStream> silent;  // each of them occupies a handshake, except for the last one
    silent.reserve(20);
    for (int i = 0; i < 20; ++i) silent.push_back(base::TcpStream::connect(home).value());
    silent.clear();

    expect_joined(*session);
    EXPECT_TRUE(join());
}

}  // namespace
}  // namespace quillomar::pop
