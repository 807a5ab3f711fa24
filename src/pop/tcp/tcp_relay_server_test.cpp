#include "pop/tcp/tcp_relay_server.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/testing/eventually.h"
#include "base/testing/loopback.h"
#include "pop/tcp/testing/tcp_peer.h"
#include "pop/testing/captured_log.h"
#include "pop/testing/fake_host.h"
#include "transport/testing/keys.h"

namespace quillomar::pop {
namespace {

using protocol::PayloadType;
using testing::FakeHost;
using ::testing::HasSubstr;
using testing::TcpPeer;

const std::string kRegion = "TEST";
const base::SocketAddress kAdvertised = base::SocketAddress::parse("192.0.2.1:21230").value();

class Reports final : public Reporter {
 public:
    bool enabled() const override { return true; }
    void send(Report&& report) override {
        reports_.change([&](auto& reports) { reports.push_back(std::move(report)); });
    }
    /// Waits for this many reports and returns them.
    std::vector<Report> first(std::size_t count) {
        return reports_
            .wait_until(base::monotonic_now() + testing::kTimeout,
                        [&](const auto& reports) {
                            return reports.size() >= count ? std::optional(reports) : std::nullopt;
                        })
            .value_or(std::vector<Report>());
    }

 private:
    base::Guarded<std::vector<Report>> reports_;
};

class Materials final : public MaterialIntake {
 public:
    std::expected<Answer, std::string> receive(const Leg& leg, const protocol::AdmissionMaterialPush& push,
                                               protocol::AdmissionMaterial&& material, Instant) override {
        if (push.attach_challenge != leg.challenge) return fail(std::string("another challenge"));
        return Answer{material.snapshot == Bytes{1, 2, 3}, "cached"};
    }
};

class TcpRelayServerTest : public ::testing::Test {
 protected:
    TcpRelayServerTest() { bind(TrustedControllers{{controller_.public_key}}); }

    void bind(AttachRegime regime) { bindings_.bind(host_.connection_id, host_.key, std::move(regime)); }

    /// Connects as the host, or as a client of it.
    TcpPeer attach_host(const char* own = "127.0.0.1") const {
        TcpPeer peer(relay_->address(), own);
        peer.send(host_.tcp_attach(kRegion, kAdvertised));
        return peer;
    }
    TcpPeer attach_client(const char* own = "127.0.0.1") {
        TcpPeer peer = granted_peer(own);
        peer.send(host_.client_tcp_attach(kRegion, kAdvertised));
        return peer;
    }
    TcpPeer granted_peer(const char* own) {
        TcpPeer peer(relay_->address(), own);
        grants_.record(host_.connection_id, peer.ip, base::monotonic_now());
        return peer;
    }
    protocol::TcpAttachChallengeRequest leg(const std::string& role) const {
        return {host_.connection_id, host_.id, role, kRegion, kAdvertised};
    }
    protocol::Nonce32 ask_for_challenge(const TcpPeer& peer, const std::string& role) const {
        peer.send(host_.frame(protocol::encode_tcp_attach_chreq_v1(leg(role)).value()));
        const protocol::Frame answer = peer.receive_frame();
        return protocol::parse_tcp_attach_challenge_v1(answer.payload).value().challenge_nonce;
    }
    /// Connects a controller that signs the relay's challenge.
    TcpPeer attach_controller(const protocol::CandidateNonce& nonce, const char* own = "127.0.0.1") {
        TcpPeer peer = granted_peer(own);
        protocol::TcpAttach attach;
        static_cast<protocol::TcpAttachChallengeRequest&>(attach) = leg("client");
        protocol::TcpClientAuthorization& authorization = attach.authorization.emplace();
        authorization.controller_public_key = controller_.public_key;
        authorization.candidate_nonce = nonce;
        authorization.timestamp_us = base::unix_time_us();
        authorization.challenge_nonce = ask_for_challenge(peer, "client");
        authorization.signature = crypto::default_suite().ed25519_sign(
            controller_.secret_key, tcp_client_candidate_authz_preimage_v2(attach, authorization));
        peer.send(host_.frame(protocol::encode_tcp_attach_v3(attach).value()));
        return peer;
    }
    ::testing::AssertionResult host_waits() const {
        return testing::eventually("a waiting host",
                                   [&] { return relay_->waiting_host(host_.connection_id).has_value(); });
    }

    const FakeHost host_{1};
    const transport::DeviceIdentity controller_ = testing::identity_of(testing::seed(2));

    HostBindings bindings_;
    ClientGrants grants_;
    Federation federation_;
    Materials materials_;
    Reports reports_;
    TcpCounters counters_;
    std::unique_ptr<TcpRelayServer> relay_ =
        TcpRelayServer::start({kRegion, testing::kLoopback, kAdvertised, 256},
                              {bindings_, grants_, federation_, materials_, reports_, counters_})
            .value();
};

TEST_F(TcpRelayServerTest, ConnectsAHostAndAControllerInEitherOrder) {
    const TcpPeer first_client = attach_client();
    const TcpPeer host = attach_host();
    ASSERT_TRUE(shake_hands(host, first_client));
    const TcpPeer next_leg = attach_host();
    ASSERT_TRUE(host_waits());
    const TcpPeer second_client = attach_client();
    ASSERT_TRUE(shake_hands(next_leg, second_client));

    host.send(PayloadType::TcpAttachKeepalive);
    first_client.send(PayloadType::HsCandidateFailed);
    host.send(bytes_of("no frame"));
    first_client.send(PayloadType::InputEvent);
    EXPECT_EQ(text_of(first_client.receive()), "no frame");
    EXPECT_EQ(host.receive_frame().payload_type, PayloadType::InputEvent);
    EXPECT_EQ(counters_.active_pairs, 2u);
}

TEST_F(TcpRelayServerTest, ForwardsAllDataOfAPeerThatLeavesAndReportsIt) {
    std::optional<TcpPeer> client = attach_client();
    const base::SocketAddress client_addr = client->address();
    const TcpPeer host = attach_host();
    ASSERT_TRUE(shake_hands(host, *client));
    client->send(PayloadType::InputEvent, Bytes(42));
    EXPECT_EQ(host.receive_frame().payload.size(), 42u);

    constexpr std::size_t kFrames = 10'000;  // more than fits into the buffers
    const auto sender = base::Thread::start("host", [&] {
        for (std::size_t i = 0; i < kFrames; ++i) host.send(PayloadType::VideoChunk, Bytes(1342));
        host.finish();
    });
    for (std::size_t i = 0; i < kFrames; ++i) {
        if (i % 100 == 0) client->send(PayloadType::InputEvent);  // it doesn't know yet
        ASSERT_EQ(client->receive().size(), 1400u);
    }
    EXPECT_EQ(client->receive(), Bytes());
    client.reset();

    const auto reports = reports_.first(2);
    ASSERT_EQ(reports.size(), 2u);
    const auto& opened = std::get<SessionOpened>(reports[0]).session;
    const auto& closed = std::get<SessionClosed>(reports[1]);
    EXPECT_EQ(opened.transport, "tcp");
    EXPECT_EQ(opened.host_id, host_.id);
    EXPECT_EQ(opened.client_addr, client_addr);
    EXPECT_EQ(closed.session.key, opened.key);
    EXPECT_EQ(closed.bytes_host_to_client, kFrames * 1400);
    EXPECT_GE(closed.bytes_client_to_host, 100u);
    EXPECT_EQ(closed.reason, "peer_left");
}

TEST_F(TcpRelayServerTest, HostChoosesAmongWaitingControllers) {
    const TcpPeer hangs_up = attach_client("127.0.0.2"), refused = attach_client("127.0.0.3");
    const TcpPeer impostor = attach_controller({8}, "127.0.0.4"), last = attach_client("127.0.0.5");
    {
        const TcpPeer gone = attach_client("127.0.0.6");
    }
    const TcpPeer host = attach_host();

    impostor.send_client_hello({9});  // controllers with a proven identity come first
    EXPECT_TRUE(impostor.ends());

    hangs_up.write(Bytes{0, 0, 5, 120, 1, 2});  // the beginning of a record
    EXPECT_TRUE(hangs_up.ends());

    refused.send_client_hello();
    EXPECT_EQ(host.receive_frame().payload_type, PayloadType::HsClientHello);
    host.send(PayloadType::HsHostAuth);  // has no effect, because the controller hasn't authenticated itself
    host.send(PayloadType::HsCandidateFailed);
    host.write(Bytes{0, 0});  // the beginning of the next controller's record
    EXPECT_EQ(refused.receive_frame().payload_type, PayloadType::HsHostAuth);
    EXPECT_EQ(refused.receive_frame().payload_type, PayloadType::HsCandidateFailed);
    EXPECT_TRUE(refused.ends());

    last.send_client_hello();
    EXPECT_EQ(host.receive_frame().payload_type, PayloadType::HsClientHello);
    host.write(Bytes{0, 2, 'h', 'i'});
    EXPECT_EQ(text_of(last.receive()), "hi");
    EXPECT_TRUE(shake_hands(host, last));
}

TEST_F(TcpRelayServerTest, ClosesAHostWhenAllControllersHaveLeft) {
    const TcpPeer host = attach_host();
    ASSERT_TRUE(host_waits());
    {
        const TcpPeer leaves = attach_client();
    }
    EXPECT_TRUE(host.ends());
    EXPECT_EQ(counters_.candidate_exhausted, 1u);

    // If the host leaves first, the remaining controllers are joined with its next connection.
    const TcpPeer first = attach_client("127.0.0.2"), second = attach_client("127.0.0.3");
    {
        const TcpPeer leaves = attach_host();
        first.send_client_hello();
        EXPECT_EQ(leaves.receive_frame().payload_type, PayloadType::HsClientHello);
    }
    EXPECT_TRUE(first.ends());
    EXPECT_TRUE(shake_hands(attach_host(), second));

    {
        const TcpPeer left_while_waiting = attach_host("127.0.0.4");
    }
    ASSERT_TRUE(host_waits());
    const TcpPeer patient = attach_client("127.0.0.5");
    EXPECT_TRUE(
        testing::eventually("no waiting host", [&] { return !relay_->waiting_host(host_.connection_id); }));
    EXPECT_TRUE(shake_hands(attach_host(), patient));
}

TEST_F(TcpRelayServerTest, UnregisteredHostLosesItsConnections) {
    const TcpPeer client = attach_client(), host = attach_host();
    ASSERT_TRUE(shake_hands(host, client));
    const TcpPeer waiting = attach_host();
    ASSERT_TRUE(host_waits());

    bindings_.remove(host_.connection_id);
    relay_->purge(host_.connection_id);
    EXPECT_TRUE(host.ends());
    EXPECT_TRUE(client.ends());
    EXPECT_TRUE(waiting.ends());
    EXPECT_TRUE(attach_host().ends()) << "the host is no longer registered";
}

TEST_F(TcpRelayServerTest, RejectsPeersThatCantProveTheirIdentity) {
    const FakeHost other(2);
    const Bytes attach = host_.tcp_attach(kRegion, kAdvertised);
    Bytes forged = attach;
    forged.back() ^= 1;
    const std::vector<std::pair<const char*, Bytes>> cases = {
        {"rejected: first frame decode failed", Bytes(100)},
        {"unauthorized", other.tcp_attach(kRegion, kAdvertised)},
        {"bad host signature", forged},
        {"listener binding mismatch role=Host", host_.tcp_attach("OTHER", kAdvertised)},
        {"listener binding mismatch role=Host", host_.tcp_attach(kRegion, testing::kLoopback)},
        {"missing client grant", host_.client_tcp_attach(kRegion, kAdvertised)},
        {"ignored: federation disabled", host_.frame(protocol::encode_zq_rv1_fed_attach({}))},
    };
    testing::capture_log();
    const TcpPeer host(relay_->address());
    host.send(attach);
    EXPECT_TRUE(host_waits());
    for (const auto& [reason, frame] : cases) {
        const TcpPeer peer(relay_->address());
        peer.send(frame);
        EXPECT_TRUE(peer.ends()) << reason;
    }
    const TcpPeer replay(relay_->address());
    replay.send(attach);
    EXPECT_TRUE(replay.ends());
    const std::string log = ::testing::internal::GetCapturedStderr();
    for (const auto& [reason, frame] : cases) EXPECT_THAT(log, HasSubstr(reason));
    EXPECT_THAT(log, HasSubstr("host replay: registration nonce did not increase"));
    EXPECT_TRUE(shake_hands(host, attach_client())) << "the host's connection still waits";
}

TEST_F(TcpRelayServerTest, AcceptsAdmissionMaterialAfterTheAttach) {
    const protocol::AdmissionMaterial material{{1, 2, 3}, {}, {}, {4}, {}};
    const auto push = [&](bool right_challenge) {
        TcpPeer peer(relay_->address());
        protocol::AdmissionMaterialPush header;
        header.attach_challenge = ask_for_challenge(peer, "host");
        header.attach_challenge[0] ^= right_challenge ? 0 : 1;
        peer.send(host_.tcp_attach(kRegion, kAdvertised));
        peer.send(host_.frame(protocol::encode_admission_material_push(header)));
        peer.write(protocol::encode_admission_envelope(material).value());
        return peer;
    };
    const TcpPeer host = push(true);
    const auto ack = protocol::parse_admission_material_ack(host.receive_frame().payload);
    ASSERT_TRUE(ack);
    EXPECT_TRUE(ack->cached);
    EXPECT_TRUE(shake_hands(host, attach_client()));
    EXPECT_TRUE(push(false).ends());
}

TEST_F(TcpRelayServerTest, ManyHostsCanShareOneAddress) {
    std::vector<FakeHost> office;
    std::vector<TcpPeer> legs;
    int challenged = 0;
    for (std::uint64_t i = 0; i < 100; ++i) {
        const FakeHost& host = office.emplace_back(100 + i);
        bindings_.bind(host.connection_id, host.key, AdmittedSnapshot{});
        legs.emplace_back(relay_->address()).send(host.tcp_attach(kRegion, kAdvertised));
        const TcpPeer brings_material(relay_->address());
        brings_material.send(host.tcp_challenge_request(kRegion, kAdvertised));
        challenged += !brings_material.receive().empty();
    }
    EXPECT_EQ(challenged, 100);
    for (const FakeHost& host : office) {
        EXPECT_TRUE(testing::eventually(
            "a waiting host", [&] { return relay_->waiting_host(host.connection_id).has_value(); }));
    }
}

TEST_F(TcpRelayServerTest, FloodsDontBlockOthers) {
    const TcpPeer client = attach_client(), host = attach_host();
    ASSERT_TRUE(shake_hands(host, client));

    // more than the relay can identify at the same time; each one sends an incomplete record
    std::vector<TcpPeer> silent;
    for (int i = 0; i < 600; ++i) {
        silent.emplace_back(relay_->address(), fmt::format("127.1.{}.{}", i / 200, 1 + i % 200).c_str());
        silent.back().write(Bytes{0, 0, 1});
    }
    std::vector<FakeHost> made_up;
    std::vector<TcpPeer> waiting;  // more connections than the relay has slots
    for (std::uint64_t i = 0; i < 600; ++i) {
        const FakeHost& fake = made_up.emplace_back(100 + i);
        bindings_.bind(fake.connection_id, fake.key, TrustedControllers{});
        waiting.emplace_back(relay_->address(), fmt::format("127.2.{}.1", i / 60).c_str());
        waiting.back().send(fake.tcp_attach(kRegion, kAdvertised));
    }
    const TcpPeer never_reads = attach_client("127.0.0.2"), floods = attach_host("127.0.0.3");
    ASSERT_TRUE(shake_hands(floods, never_reads));
    const auto flood = base::Thread::start("flood", [&](const std::stop_token& stop) {
        while (!stop.stop_requested() && floods.connected())
            floods.send(PayloadType::VideoChunk, Bytes(1000));
    });

    const TcpPeer late_client = attach_client("127.0.0.4"), late_host = attach_host("127.0.0.5");
    EXPECT_TRUE(shake_hands(late_host, late_client));
    host.send(PayloadType::VideoChunk);
    EXPECT_EQ(client.receive_frame().payload_type, PayloadType::VideoChunk);
    relay_.reset();
}

}  // namespace
}  // namespace quillomar::pop
