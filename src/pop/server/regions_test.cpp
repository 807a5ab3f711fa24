#include <gmock/gmock.h>

#include "base/testing/eventually.h"
#include "pop/federation/testing/region.h"
#include "pop/server/testing/running_relay.h"
#include "pop/tcp/testing/tcp_peer.h"
#include "pop/testing/fake_host.h"
#include "protocol/relay/federated_reply.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::pop {
namespace {

using protocol::PayloadType;
using ::testing::HasSubstr;
using testing::Region;
using testing::RunningRelay;
using ::testing::StartsWith;
using testing::TcpPeer;

const base::SocketAddress kAdvertised = base::SocketAddress::parse("8.8.8.8:21230").value();
const crypto::Secret32 kSigningKey = testing::seed(9);

class RegionsTest : public ::testing::Test {
 protected:
    RegionsTest() {
        for (const Region* region : {&sg_, &hk_}) region->write_files(folder_);
        start(sg_, hk_, entry_);
        start(hk_, sg_, home_);
        host_.relay_addr = kAdvertised;
    }

    void start(const Region& own, const Region& other, std::optional<RunningRelay>& relay) {
        own.set_environment(environment_, folder_);
        ServeSettings settings;
        settings.bind = own.as_peer().address;
        settings.probe_bind = testing::kLoopback;
        settings.region = own.name();
        settings.advertised_relay = settings.advertised_tcp_relay = kAdvertised;
        settings.tcp_bind = testing::kLoopback;
        settings.signing_key = kSigningKey;
        settings.federation_peers = {other.as_peer()};
        settings.federation_secret = own.secret();
        relay.emplace(settings);
    }
    void register_host() {
        const base::UdpSocket host = testing::loopback_socket();
        const Bytes registration = host_.registration(hk_.name(), {controller_.public_key});
        ASSERT_TRUE(host.send_to(registration, hk_.as_peer().address));
        std::array<std::uint8_t, 1500> echo;
        ASSERT_TRUE(host.receive_from(echo, base::monotonic_now() + testing::kTimeout));
    }

    std::string ask(ByteView question, Duration timeout) const {
        std::array<std::uint8_t, 1500> buffer;
        while (client_.try_receive_from(buffer)) {  // discards late answers to earlier requests
        }
        EXPECT_TRUE(client_.send_to(question, sg_.as_peer().address));
        const auto answer = client_.receive_from(buffer, base::monotonic_now() + timeout);
        return answer ? std::string(text_of(ByteView(buffer).first(answer->size))) : "";
    }
    /// Repeats a request to the entry relay until the answer begins like this.
    static std::string ask_until(const std::string& beginning, const std::function<std::string()>& ask) {
        std::string answer;
        EXPECT_TRUE(testing::eventually(beginning, [&] {
            answer = ask();
            return answer.starts_with(beginning);
        }));
        return answer;
    }
    std::string rendezvous() const {
        return ask_until("ZQ-RV1 FEDERATED",
                         [&] { return ask(bytes_of("ZQ-RV1 REQUEST host_id=" + host_.id), 100ms); });
    }
    auto read(const std::string& federated_reply) const {
        const auto pop_key = crypto::default_suite().ed25519_public_from_secret(kSigningKey);
        return protocol::parse_fed_reply(bytes_of(federated_reply),
                                         {pop_key, base::unix_time_us(), binding_});
    }
    /// Returns the entry relay's answer to a controller that has proved its address, after the home relay has
    /// agreed.
    std::string federated_rendezvous() {
        protocol::ZqRv1FedRequestV2 request;
        request.connection_id = host_.connection_id;
        request.host_id = host_.id;
        request.controller_public_key = controller_.public_key;
        return ask_until("ZQ-RV1 FED-REPLY", [&] {
            crypto::fill_random(request.candidate_nonce);
            crypto::fill_random(request.request_nonce);
            binding_ = {request.request_nonce, *crypto::decode_host_id_digest16(host_.id)};
            request.cookie.clear();
            std::string challenge = ask(protocol::encode_zq_rv1_fed_request_v2(request).value(), 100ms);
            const auto fields = protocol::fed_reply_kv(bytes_of(challenge), "FED-COOKIE");
            if (!fields) return std::string();
            request.cookie = base::from_hex(fields->get("cookie").value()).value();
            const std::string reply = ask(protocol::encode_zq_rv1_fed_request_v2(request).value(), 3s);
            return read(reply) ? reply : "";
        });
    }

    /// The host and the controller, each connected to the relay of its region.
    struct Session {
        TcpPeer host, controller;
    };
    /// Connects the host and waits until its relay has registered the connection. Before that, controllers
    /// are rejected.
    TcpPeer attach_host() const {
        const TcpPeer replaced(home_->tcp_address());
        replaced.send(host_.tcp_attach(hk_.name(), kAdvertised));
        TcpPeer host(home_->tcp_address());
        host.send(host_.tcp_attach(hk_.name(), kAdvertised));
        EXPECT_TRUE(replaced.ends());
        return host;
    }
    Session join() {
        TcpPeer host = attach_host();
        const auto reply = read(federated_rendezvous());
        TcpPeer controller(entry_->tcp_address());
        controller.send(prove(reply.value()));
        return {std::move(host), std::move(controller)};
    }
    /// Interrupts the connection between the relays, which both run in this process.
    void cut_tunnels() const {
        for (int fd = 3; fd < 1024; ++fd) {
            base::NativeAddress peer;
            if (::getpeername(fd, peer.get(), &peer.length) != 0) continue;
            for (const Region* region : {&sg_, &hk_}) {
                if (peer.address() == region->as_peer().address) ::shutdown(fd, SHUT_RDWR);
            }
        }
    }
    /// Returns the first frame of the controller's TCP connection.
    Bytes prove(const protocol::FederatedReply& reply) const {
        protocol::TcpClientAuthorization authorization;
        authorization.controller_public_key = controller_.public_key;
        authorization.candidate_nonce = reply.candidate_nonce;
        authorization.challenge_nonce = reply.home_challenge_nonce;
        const Bytes preimage = tcp_client_candidate_authz_preimage_v2(
            {host_.connection_id, host_.id, "client", reply.home_region, reply.home_tcp_addr}, authorization);
        return host_.frame(protocol::encode_zq_rv1_fed_attach(
            {host_.connection_id, reply.candidate_nonce,
             crypto::default_suite().ed25519_sign(controller_.secret_key, preimage)}));
    }

    testing::TemporaryFolder folder_;
    testing::ScopedEnvironment environment_;
    const Region sg_{"SG", 2}, hk_{"HK", 3};
    testing::FakeHost host_{1};
    const transport::DeviceIdentity controller_ = testing::identity_of(testing::seed(2));
    const base::UdpSocket client_ = testing::loopback_socket();
    protocol::RendezvousV2Binding binding_;  ///< binding of the last federated request
    std::optional<RunningRelay> entry_, home_;
};

TEST_F(RegionsTest, FindsAHostOfAnotherRegionEvenAfterARestart) {
    register_host();
    EXPECT_THAT(rendezvous(), HasSubstr(" tcp_required=1 region=HK "));
    EXPECT_THAT(federated_rendezvous(), HasSubstr(" home_region=HK home_tcp_addr=8.8.8.8:21230 "));

    home_.reset();
    start(hk_, sg_, home_);
    register_host();
    EXPECT_THAT(federated_rendezvous(), StartsWith("ZQ-RV1 FED-REPLY"));

    entry_.reset();
    start(sg_, hk_, entry_);
    EXPECT_THAT(rendezvous(), StartsWith("ZQ-RV1 FEDERATED"));
    EXPECT_THAT(federated_rendezvous(), StartsWith("ZQ-RV1 FED-REPLY"));
}

TEST_F(RegionsTest, SessionUsesBothRelaysWhileTheyAreConnected) {
    register_host();
    const Session cut = join();
    EXPECT_TRUE(shake_hands(cut.host, cut.controller));
    cut_tunnels();
    EXPECT_TRUE(cut.controller.ends());
    EXPECT_TRUE(cut.host.ends());

    const Session session = join();
    EXPECT_TRUE(shake_hands(session.host, session.controller));

    constexpr std::size_t kFrames = 3000;
    const auto sender = base::Thread::start("host", [&] {
        for (std::size_t i = 0; i < kFrames; ++i) session.host.send(PayloadType::VideoChunk, Bytes(1342));
    });
    for (std::size_t i = 0; i < kFrames; ++i) ASSERT_EQ(session.controller.receive().size(), 1400u);

    home_.reset();
    EXPECT_TRUE(session.controller.ends());
    EXPECT_TRUE(session.host.ends());
    start(hk_, sg_, home_);
    register_host();
    const Session again = join();
    EXPECT_TRUE(shake_hands(again.host, again.controller));

    entry_.reset();
    EXPECT_TRUE(again.controller.ends());
    EXPECT_TRUE(again.host.ends());
    start(sg_, hk_, entry_);
    const Session once_more = join();
    EXPECT_TRUE(shake_hands(once_more.host, once_more.controller));
}

}  // namespace
}  // namespace quillomar::pop
