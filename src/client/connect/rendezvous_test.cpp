#include "client/connect/rendezvous.h"

#include <gmock/gmock.h>

#include "base/testing/environment.h"
#include "base/testing/eventually.h"
#include "base/testing/temporary_folder.h"
#include "client/testing/scripted_relay.h"
#include "protocol/relay/federation_request.h"
#include "protocol/relay/stun_binding.h"

namespace quillomar::client {
namespace {

using protocol::RendezvousV2Binding;
using ::testing::HasSubstr;
using testing::ScriptedRelay;
using ::testing::StartsWith;

const base::SocketAddress kHost = *base::SocketAddress::parse("203.0.113.5:50000");
const base::SocketAddress kEntry = *base::SocketAddress::parse("198.51.100.1:21230");
const base::SocketAddress kHome = *base::SocketAddress::parse("198.51.100.2:21230");

class RendezvousTest : public ::testing::Test {
 protected:
    RendezvousTest() {
        environment_.set("QUILLOMAR_FED_EXPECTATION_PATH", (folder_ / "pins.json").string());
        // Other tests have requested other hosts in this process.
        question_.host_id = testing::identity_of(testing::seed(++host_)).device_id;
        question_.pin_key = testing::seed(3);
        question_.controller = testing::identity_of(testing::seed(2)).public_key;
    }

    std::optional<RendezvousV2Binding> binding_of(const protocol::RendezvousRequest& request) const {
        if (!request.request_nonce) return std::nullopt;
        return {{*request.request_nonce, *crypto::decode_host_id_digest16(request.host_id)}};
    }
    /// Returns an offer that a relay would send. Always contains the cookie.
    std::string offer(ByteView datagram, const crypto::Secret32& key = testing::seed(11),
                      std::uint64_t now_us = base::unix_time_us()) const {
        const auto request = protocol::parse_rv1_request(datagram).value();
        protocol::RelayOffer offer;
        offer.addr = kEntry;
        offer.host_addr = request.source_cookie ? std::optional(kHost) : std::nullopt;
        return protocol::build_rv1_relay_reply(offer, key, now_us, "c00kie", binding_of(request));
    }
    std::string hint(ByteView datagram) const {
        return protocol::build_federated_hint({connection_id(), true, "HK"}, testing::seed(11),
                                              base::unix_time_us(),
                                              binding_of(protocol::parse_rv1_request(datagram).value()));
    }
    std::uint64_t connection_id() const { return *crypto::derive_connection_id(question_.host_id); }

    std::expected<RendezvousDecision, transport::ConnectError> ask(const ScriptedRelay& relay,
                                                                   Duration timeout = 5s) {
        const auto entry = relay.entry();
        RelayClient relay_client(socket_, relay.address(), timeout);
        return request_peer(relay_client, &entry, question_);
    }
    std::string refusal(const ScriptedRelay& relay, Duration timeout = 5s) {
        const auto decision = ask(relay, timeout);
        return decision ? "" : transport::message(decision.error());
    }

    static inline std::uint8_t host_ = 100;
    testing::TemporaryFolder folder_;
    testing::ScopedEnvironment environment_;
    base::UdpSocket socket_ = testing::loopback_socket();
    RendezvousParams question_;
};

TEST_F(RendezvousTest, ProvesItsAddressAndReceivesTheHosts) {
    question_.nat = [] { return protocol::ClientNatType::Cone; };
    for (const bool rv2 : {false, true}) {
        question_.rv2 = rv2;
        const ScriptedRelay relay(
            [this](ByteView datagram, const auto&) { return std::vector{offer(datagram)}; });
        const auto decision = ask(relay);
        ASSERT_TRUE(decision) << transport::message(decision.error());
        EXPECT_EQ(decision->offer.addr, kEntry);
        EXPECT_EQ(decision->offer.host_addr, kHost);
        EXPECT_EQ(relay.received().size(), 2u);
        EXPECT_THAT(relay.received()[0], HasSubstr(" nat_type=unknown"))
            << "the request isn't delayed by the NAT probe";
        EXPECT_THAT(relay.received()[1], HasSubstr(" nat_type=cone"));
        EXPECT_THAT(relay.received()[1], HasSubstr(" source_cookie=c00kie"));
    }
}

TEST_F(RendezvousTest, ToleratesLostStrayForgedAndOutdatedDatagrams) {
    const base::UdpSocket unknown_peer = testing::loopback_socket();
    const base::SocketAddress own = socket_.local_address().value();
    int lost = 0;
    const ScriptedRelay relay([&](ByteView datagram, const auto&) {
        EXPECT_TRUE(unknown_peer.send_to({}, own));
        if (lost++ == 0) return std::vector<std::string>();
        const Bytes probe = protocol::build_stun_binding_request({});
        const Bytes mapped = protocol::build_stun_binding_response(probe, own).value();
        return std::vector{std::string(text_of(mapped)), std::string("ZQ-RV1 ERROR reason=unknown_host"),
                           offer(datagram, testing::seed(12)), offer(datagram)};
    });
    EXPECT_TRUE(unknown_peer.send_to(bytes_of("left over"), own));
    const auto decision = ask(relay);
    ASSERT_TRUE(decision) << transport::message(decision.error());
    EXPECT_EQ(decision->offer.host_addr, kHost);
}

TEST_F(RendezvousTest, RepeatsTheRequestIfNewerRepliesOvertakeIt) {
    std::vector<std::string> answers;
    const ScriptedRelay relay([&](ByteView datagram, const auto&) {
        answers.push_back(offer(datagram));
        return std::vector{answers.size() == 2 ? answers[0] : answers.back()};
    });
    const auto decision = ask(relay);
    ASSERT_TRUE(decision) << transport::message(decision.error());
    EXPECT_EQ(decision->offer.host_addr, kHost);
}

/// Returns a relay's challenge to a controller that offers to prove its address.
std::vector<std::string> challenge(ByteView offer) {
    const auto frame = protocol::Frame::decode(offer);
    if (!frame || frame->payload_type != protocol::PayloadType::HsClientHello) return {};
    protocol::Frame challenge;
    challenge.payload_type = protocol::PayloadType::StunMsg;
    challenge.payload = to_bytes(bytes_of("ZQ-POP-CHC1 challenge 0123456789abcdefABCDEF0123456789"));
    return {std::string(text_of(challenge.encode().value()))};
}
const auto kHasEcho = ::testing::Contains(HasSubstr("ZQ-POP-CHC1 echo 0123456789abcdefABCDEF0123456789\n"));

TEST_F(RendezvousTest, EchoesAChallengeWhileWaitingForTheReply) {
    const ScriptedRelay relay([&](ByteView datagram, const auto&) {
        return protocol::Frame::decode(datagram) ? challenge(datagram) : std::vector{offer(datagram)};
    });
    auto echo = RelayAddressProof::offer(socket_, relay.address(), connection_id());
    ASSERT_TRUE(echo);
    RelayClient relay_client(socket_, relay.address(), 5s);
    relay_client.add([&](ByteView datagram, const auto& source) { return echo->answer(datagram, source); });
    const auto entry = relay.entry();
    ASSERT_TRUE(request_peer(relay_client, &entry, question_));
    EXPECT_TRUE(echo->completed());
    EXPECT_THAT(relay.received(), kHasEcho);
}

TEST_F(RendezvousTest, ProvesItsAddressEvenIfTheFirstChallengeIsLost) {
    int offers = 0;
    const ScriptedRelay relay([&](ByteView offer, const auto&) {
        return ++offers == 1 ? std::vector<std::string>() : challenge(offer);
    });
    prove_address(socket_, relay.address(), connection_id());
    EXPECT_TRUE(
        testing::eventually("the echo", [&] { return ::testing::Value(relay.received(), kHasEcho); }));
}

TEST_F(RendezvousTest, AcceptsOnlyRepliesSignedForThisRequest) {
    question_.rv2 = true;
    std::string first;
    const std::pair<std::function<std::string(ByteView)>, const char*> cases[] = {
        {[this](ByteView datagram) { return offer(datagram, testing::seed(12)); },
         "rendezvous: bad ZQ-RV1 v2 signature"},
        {[&](ByteView datagram) { return first.empty() ? first = offer(datagram) : first; },
         "rendezvous: replayed ZQ-RV1 reply timestamp"},
        {[&](ByteView) { return first; },
         "rendezvous: ZQ-RV1 client_request_nonce does not match this attempt"},
        {[](ByteView) { return "ZQ-RV1 ERROR reason=unknown_host"; }, "rendezvous: unexpected reply prefix"},
    };
    for (const auto& [answer, error] : cases) {
        const ScriptedRelay relay(
            [&](ByteView datagram, const auto&) { return std::vector{answer(datagram)}; });
        EXPECT_EQ(refusal(relay), error);
    }
    const ScriptedRelay silent([](ByteView, const auto&) { return std::vector<std::string>(); });
    EXPECT_EQ(refusal(silent, 10ms), "rendezvous: waiting for ZQ-RV1 relay reply: UDP receive timed out");
    RelayClient relay_client(socket_, silent.address(), 5s);
    const auto no_key = request_peer(relay_client, nullptr, question_);
    EXPECT_EQ(transport::message(no_key.error()), "rendezvous: selected POP missing ed25519_pubkey");
}

TEST_F(RendezvousTest, FindsAHostThatMovedFromAnotherRegion) {
    question_.rv2 = true;
    std::atomic<bool> local = false;
    const ScriptedRelay relay([&](ByteView datagram, const auto&) -> std::vector<std::string> {
        if (!protocol::is_fed_request(datagram)) return {local ? offer(datagram) : hint(datagram)};
        const auto request = protocol::decode_zq_rv1_fed_request_v2(datagram).value();
        const RendezvousV2Binding binding{request.request_nonce,
                                          *crypto::decode_host_id_digest16(request.host_id)};
        EXPECT_EQ(request.controller_public_key, question_.controller);
        if (request.cookie.empty()) {
            return {protocol::build_fed_cookie_reply({request.connection_id, {5}}, testing::seed(11),
                                                     base::unix_time_us(), binding)};
        }
        return {protocol::build_fed_reply(
                    {request.connection_id, request.candidate_nonce, "HK", kHome, kEntry, {6}, true},
                    testing::seed(11), base::unix_time_us(), binding)
                    .value()};
    });
    const auto decision = ask(relay);
    ASSERT_TRUE(decision) << transport::message(decision.error());
    ASSERT_TRUE(decision->federated);
    EXPECT_EQ(decision->federated->home_region, "HK");
    EXPECT_EQ(decision->federated->home_tcp_addr, kHome);
    EXPECT_TRUE(decision->offer.force_relay);

    local = true;  // the host has moved to this relay
    const auto here = ask(relay);
    ASSERT_TRUE(here) << transport::message(here.error());
    EXPECT_FALSE(here->federated);
}

TEST_F(RendezvousTest, AcceptsRelaysWhoseClocksDiffer) {
    const ScriptedRelay first(
        [this](ByteView datagram, const auto&) { return std::vector{offer(datagram)}; });
    EXPECT_EQ(refusal(first), "");

    const auto key = testing::seed(12);
    const ScriptedRelay second([&](ByteView datagram, const auto&) {
        return std::vector{offer(datagram, key, base::unix_time_us() - 60'000'000)};
    });
    protocol::PopEndpoint entry = second.entry();
    entry.ed25519_pubkey = base::to_hex(crypto::default_suite().ed25519_public_from_secret(key));
    RelayClient relay_client(socket_, second.address(), 5s);
    const auto decision = request_peer(relay_client, &entry, question_);
    EXPECT_TRUE(decision) << transport::message(decision.error());
}

TEST_F(RendezvousTest, FederatedRepliesMustArriveInOrder) {
    question_.rv2 = true;
    std::atomic<bool> cookies = true;
    const ScriptedRelay relay([&](ByteView datagram, const auto&) -> std::vector<std::string> {
        if (!protocol::is_fed_request(datagram)) return {hint(datagram)};
        const auto request = protocol::decode_zq_rv1_fed_request_v2(datagram).value();
        const RendezvousV2Binding binding{request.request_nonce,
                                          *crypto::decode_host_id_digest16(request.host_id)};
        if (!cookies) {
            return {protocol::build_fed_reply(
                        {request.connection_id, request.candidate_nonce, "HK", kHome, kEntry, {6}, true},
                        testing::seed(11), base::unix_time_us(), binding)
                        .value()};
        }
        return {protocol::build_fed_cookie_reply({request.connection_id, {5}}, testing::seed(11),
                                                 base::unix_time_us(), binding)};
    });
    EXPECT_EQ(refusal(relay), "rendezvous: federated rendezvous: cookie-challenge retry exhausted");
    EXPECT_EQ(relay.received().size(), 4u);
    cookies = false;
    EXPECT_THAT(refusal(relay), StartsWith("rendezvous: ZQ-RV1 FED-REPLY received before the return-rout"));
}

}  // namespace
}  // namespace quillomar::client
