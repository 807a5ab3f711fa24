/*
 * Runs a whole relay on loopback and checks it from outside, through UDP peers that play hosts,
 * controllers and floods. A test adjusts settings_ and then calls start(), which runs the relay on
 * a thread of its own until the fixture's destructor ends it. Several tests use a reply as a
 * barrier: they wait for the answer to a last message before they read the log. A peer reads its
 * frames in the order of arrival, so an expected frame has to be consumed before the next one can
 * be checked.
 */
#include "pop/server/serve.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "pop/server/testing/running_relay.h"
#include "pop/testing/captured_log.h"
#include "pop/testing/fake_host.h"
#include "protocol/relay/address_challenge.h"
#include "protocol/relay/punch_instruction.h"

namespace quillomar::pop {
namespace {

using protocol::Frame;
using protocol::PayloadType;
using protocol::RegStatusCode;
using testing::FakeHost;
using ::testing::HasSubstr;
using testing::Peer;
using ::testing::StartsWith;

// Equal fills give equal keys: pop_key_ below is derived from secret(1) too, so it verifies what
// the relay signs with settings_.signing_key.
crypto::Secret32 secret(std::uint8_t fill) {
    crypto::Secret32 secret;
    std::fill_n(secret.data(), secret.size(), fill);
    return secret;
}

class ServeTest : public ::testing::Test {
 protected:
    ServeTest() {
        settings_.bind = settings_.probe_bind = testing::kLoopback;
        settings_.region = "TEST";
        settings_.advertised_relay = base::SocketAddress::parse("192.0.2.1:21230");
        settings_.signing_key = secret(1);
        settings_.cookie_keys = {secret(2)};
    }
    ~ServeTest() override {
        // The request has to come before the join: run() blocks until the shutdown, so joining
        // first would wait forever. The join also ends the thread's use of server_ before the
        // members are destroyed.
        shutdown_.request();
        loop_.join();
    }
    // The settings are passed on here, so later changes to settings_ don't reach the running
    // relay. If the start is refused, value() throws and the test fails.
    void start() {
        server_ = RelayServer::start(settings_).value();
        loop_ = base::Thread::start("serve", [this] { EXPECT_TRUE(server_->run(shutdown_)); }).value();
    }
    Peer peer() const { return Peer(server_->address()); }

    /// Registers the host and returns the relay's report of its address.
    protocol::ObservedAddrEcho enter(const Peer& peer, const FakeHost& host) {
        peer.send(host.registration("TEST"));
        // Takes one frame, the echo. Whatever the relay sends after it stays queued for the test.
        return protocol::parse_observed_addr_echo(peer.receive_frame().payload).value();
    }
    protocol::RegStatus status(const Peer& peer) {
        // The status has to be the very next frame. Its signature is checked here, so the tests
        // only look at the content.
        auto status = protocol::parse_regstatus_v1(peer.receive_frame().payload).value();
        EXPECT_TRUE(crypto::default_suite().ed25519_verify(
            pop_key_, protocol::regstatus_bound_preimage_v1(status), status.signature));
        return status;
    }
    protocol::ParsedRendezvousReply offer(const Peer& client, const protocol::RendezvousRequest& request) {
        const std::string text = client.ask(protocol::encode_rv1_request(request));
        auto reply = protocol::parse_rendezvous_reply_parts(bytes_of(text)).value();
        std::optional<protocol::RendezvousV2Binding> binding;
        // The reply is checked against the request's nonce and host ID only if the request carries
        // a nonce. The digest is dereferenced unchecked, so host_id must be well-formed then.
        if (request.request_nonce) {
            binding = {*request.request_nonce, *crypto::decode_host_id_digest16(request.host_id)};
        }
        EXPECT_TRUE(
            protocol::verify_rendezvous_reply(reply, {pop_key_, base::unix_time_us(), binding, false}));
        return reply;
    }

    ServeSettings settings_;
    Shutdown shutdown_;
    std::unique_ptr<RelayServer> server_;
    base::Thread loop_;
    const crypto::Ed25519PublicKey pop_key_ = crypto::default_suite().ed25519_public_from_secret(secret(1));
};

// The client never registers; it addresses the host by its connection ID. The host's answer is a
// tag followed by the nonce from the hello, and after this exchange payloads arrive unchanged in
// both directions.
TEST_F(ServeTest, ControllerReachesARegisteredHostThroughTheRelay) {
    start();
    const FakeHost host(1);
    const Peer at_host = peer(), client = peer();
    const auto echo = enter(at_host, host);
    EXPECT_EQ(echo.observed_addr, at_host.address());
    EXPECT_TRUE(crypto::default_suite().ed25519_verify(
        pop_key_, protocol::observed_addr_echo_preimage_v1(echo), echo.signature));

    const protocol::CandidateNonce nonce{7};
    const Bytes hello = protocol::build_client_hello_v3(nonce, {}, {}, {}).value();
    client.send(PayloadType::HsClientHello, host.connection_id, hello);
    EXPECT_EQ(at_host.receive_frame().payload, hello);
    Bytes answer;
    base::ByteWriter(answer).text("ZQ-HH-v2").bytes(nonce);
    at_host.send(PayloadType::HsHostHello, host.connection_id, answer);
    EXPECT_EQ(client.receive_frame().payload, answer);
    at_host.send(PayloadType::VideoChunk, host.connection_id, Bytes(1342, 5));
    EXPECT_EQ(client.receive_frame().payload, Bytes(1342, 5));
    client.send(PayloadType::InputEvent, host.connection_id, Bytes(10, 6));
    EXPECT_EQ(at_host.receive_frame().payload, Bytes(10, 6));
}

TEST_F(ServeTest, WarnsAboutSettingsThatBlockHosts) {
    // The temporary server is destroyed at the end of its statement, before the output is
    // collected. As run() isn't called, the text comes from starting and destroying the relay
    // alone.
    const auto warnings = [&] {
        ::testing::internal::CaptureStderr();
        (void)RelayServer::start(settings_).value();
        return ::testing::internal::GetCapturedStderr();
    };
    // The fixture sets both, so they have to be removed to bring up the warnings about them.
    settings_.advertised_relay.reset();
    settings_.cookie_keys.clear();
    EXPECT_THAT(warnings(), AllOf(HasSubstr("WARN no host can register here"),
                                  HasSubstr("QUILLOMAR_POP_RENDEZVOUS_COOKIE_KEY_HEX is not set"),
                                  HasSubstr("QUILLOMAR_ENABLE_TCP_RELAY is not set"),
                                  HasSubstr("QUILLOMAR_POP_TRUST_READER_URL is not set")));

    // The counterexample: a public address with a port must not cause the warning that the loop
    // below expects.
    settings_.advertised_relay = base::SocketAddress::parse("9.9.9.9:21230");
    EXPECT_THAT(warnings(), Not(HasSubstr("can't be reached")));
    // An unspecified, a loopback and a private address, then a public one with port 0. UDP and TCP
    // get the same address, but each must have its own warning.
    for (const char* address : {"0.0.0.0:21230", "127.0.0.1:21230", "192.168.1.2:21230", "9.9.9.9:0"}) {
        settings_.advertised_relay = settings_.advertised_tcp_relay = base::SocketAddress::parse(address);
        EXPECT_THAT(warnings(),
                    AllOf(HasSubstr(fmt::format("advertised relay address {} can't be reached", address)),
                          HasSubstr(fmt::format("TCP relay address {} can't be reached", address))));
    }
    start();
}

// The controller asks twice. The first reply carries a source cookie, and returning it shows that
// the controller receives at the address it sends from. The host then gets a punch instruction
// with this address.
TEST_F(ServeTest, RendezvousNotifiesBothSidesOfAVerifiedController) {
    start();
    const FakeHost host(1);
    const Peer at_host = peer(), client = peer();
    enter(at_host, host);
    const base::SocketAddress lan = *base::SocketAddress::parse("192.168.1.2:21230");
    // The relay learns the LAN address from this keepalive; the registration above isn't given
    // one.
    at_host.send(host.keepalive("TEST", at_host.address(), lan));

    protocol::RendezvousRequest request;
    request.host_id = host.id;
    request.nat = protocol::ClientNatType::Cone;
    request.rv = 2;
    request.request_nonce = protocol::Nonce32{3};
    const auto first = offer(client, request);
    EXPECT_EQ(first.offer.addr, settings_.advertised_relay);
    EXPECT_EQ(first.offer.host_addr, at_host.address());
    EXPECT_EQ(first.offer.client_addr, client.address());
    EXPECT_EQ(first.offer.lan_addr, lan) << "both have the same public address";
    EXPECT_FALSE(first.offer.force_relay);

    request.source_cookie = first.source_cookie;
    offer(client, request);
    // The keepalive brings no frame of its own, or it would be read here in place of the punch
    // instruction.
    const Frame frame = at_host.receive_frame();
    const auto punch = protocol::parse_punch_instruction(frame.payload);
    ASSERT_TRUE(punch);
    EXPECT_EQ(punch->client_addr, client.address());
    EXPECT_TRUE(crypto::default_suite().ed25519_verify(pop_key_, protocol::punch_signed_preimage_v1(*punch),
                                                       punch->signature));

    // Only the NAT type changes: Cone gave force_relay false above, Symmetric gives true.
    request.nat = protocol::ClientNatType::Symmetric;
    EXPECT_TRUE(offer(client, request).offer.force_relay);
    // Three refusals follow: an ID too short for a host, a full ID that isn't registered, and
    // version 2 without a request nonce.
    EXPECT_EQ(client.ask("ZQ-RV1 REQUEST host_id=ffff"), "ZQ-RV1 ERROR reason=unknown_host\n");
    EXPECT_EQ(client.ask("ZQ-RV1 REQUEST host_id=" + FakeHost(2).id),
              "ZQ-RV1 ERROR reason=rendezvous_disabled\n");
    EXPECT_EQ(client.ask("ZQ-RV1 REQUEST rv=2 host_id=" + host.id), "ZQ-RV1 ERROR reason=v2_host_mismatch\n");
}

// This registration takes two rounds: the first is answered with a cookie, the second returns it
// from the same address. After that, lookups find the host, but with MaterialRequired it gets no
// relayed frames.
TEST_F(ServeTest, HostWithoutAdmissionCanBeLookedUp) {
    start();
    const FakeHost host(1);
    const Peer at_host = peer(), elsewhere = peer(), client = peer();
    at_host.send(host.registration_v5("TEST"));
    const auto challenge = status(at_host);
    ASSERT_EQ(challenge.status, RegStatusCode::CookieRequired);

    elsewhere.send(host.registration_v5("TEST", challenge.cookie));
    EXPECT_EQ(status(elsewhere).status, RegStatusCode::CookieRequired) << "the cookie is for another address";
    at_host.send(host.registration_v5("TEST", challenge.cookie));
    // The accepted cookie is answered by two frames, first the echo and then the status.
    EXPECT_TRUE(protocol::parse_observed_addr_echo(at_host.receive_frame().payload));
    EXPECT_EQ(status(at_host).status, RegStatusCode::MaterialRequired);

    protocol::RendezvousRequest request;
    request.host_id = host.id;
    EXPECT_EQ(offer(client, request).offer.host_addr, at_host.address());
    client.send(PayloadType::HsClientHello, host.connection_id,
                protocol::build_client_hello_v3({}, {}, {}, {}).value());
    // Silence can only be shown by waiting: a forwarded hello would be noticed if it came within
    // 50 ms.
    EXPECT_TRUE(at_host.receive(50ms).empty()) << "the relay forwards nothing to this host";
}

TEST_F(ServeTest, LogsOnceThatAHostIsntAdmitted) {
    start();
    const FakeHost host(1);
    const Peer at_host = peer();
    at_host.send(host.registration_v5("TEST"));
    // status() is an argument, so it runs before the send: it reads the challenge, whose cookie
    // goes into this second registration.
    at_host.send(host.registration_v5("TEST", status(at_host).cookie));
    // Takes the echo and the status, so that the answer to the question below is the next
    // datagram.
    at_host.receive();
    status(at_host);
    testing::capture_log();
    for (int i = 0; i < 3; ++i) at_host.send(host.keepalive("TEST", at_host.address()));
    // The test waits for this answer before it reads the log, so that the keepalives sent earlier
    // have been handled.
    at_host.ask("ZQ-RV1 REQUEST host_id=" + host.id);
    const std::string log = ::testing::internal::GetCapturedStderr();
    // Equal positions mean one match or none, since both calls return npos without a match. The
    // next check shows that the rejection was logged at all.
    EXPECT_EQ(log.find("relay keepalive"), log.rfind("relay keepalive")) << log;
    EXPECT_THAT(log, HasSubstr("does not match prior POP echo"));
}

TEST_F(ServeTest, RepeatedRegistrationsArentLogged) {
    start();
    const FakeHost host(1);
    const Peer at_host = peer();
    testing::capture_log();
    for (int i = 0; i < 5; ++i) {
        // Waiting for the echo in each round makes sure that all five registrations are handled.
        enter(at_host, host);
        at_host.send(host.keepalive("TEST", at_host.address()));
    }
    // The ID needn't exist; the answer only marks the point at which the last keepalive has been
    // handled.
    at_host.ask("ZQ-RV1 REQUEST host_id=ffff");
    const std::string log = ::testing::internal::GetCapturedStderr();
    for (const char* line : {"relay authorize", "relay keepalive v3 accepted", "observed_addr echo"}) {
        // Rules out npos, so that the equality below means exactly one match.
        EXPECT_NE(log.find(line), std::string::npos) << line;
        EXPECT_EQ(log.find(line), log.rfind(line)) << log;
    }
}

// Sends five bad messages, and the log must give a reason for each, in this order: a broken
// signature, a foreign region, a keepalive without a registration, a replayed registration, and a
// keepalive that names another address. The two lookups show that none of them changed what the
// relay knows.
TEST_F(ServeTest, RejectsForgedReplayedOrMisdirectedMessages) {
    start();
    const FakeHost host(1);
    const Peer unknown_peer = peer();
    testing::capture_log();
    Bytes forged = host.registration("TEST");
    forged[forged.size() - 70] ^= 1;  // inside the signature
    unknown_peer.send(forged);
    unknown_peer.send(host.registration("OTHER"));
    unknown_peer.send(host.keepalive("TEST", unknown_peer.address()));
    EXPECT_EQ(unknown_peer.ask("ZQ-RV1 REQUEST host_id=" + host.id),
              "ZQ-RV1 ERROR reason=rendezvous_disabled\n");

    const Peer at_host = peer();
    // Kept as bytes, because the replay has to be an exact copy with the same nonce.
    const Bytes registration = host.registration("TEST");
    at_host.send(registration);
    // Waits until the original is accepted. Otherwise the copy could be handled first and would
    // then be no replay.
    at_host.receive();
    unknown_peer.send(registration);
    at_host.send(host.keepalive("TEST", unknown_peer.address()));
    // Had the replay been accepted, host_addr would be the address of unknown_peer.
    EXPECT_THAT(unknown_peer.ask("ZQ-RV1 REQUEST host_id=" + host.id),
                HasSubstr("host_addr=" + at_host.address().text()));

    const std::string log = ::testing::internal::GetCapturedStderr();
    for (const char* line :
         {"bad registration signature", "pop_region 'OTHER' != 'TEST' (cross-POP replay)",
          "rejected: no registered host pubkey", "(replay): registration nonce did not increase",
          "does not match prior POP echo"}) {
        EXPECT_THAT(log, HasSubstr(line));
    }
}

TEST_F(ServeTest, AnswersProbesOnBothPorts) {
    start();
    for (const auto& address : {server_->address(), server_->probe_address()}) {
        const Peer peer(address);
        EXPECT_EQ(peer.ask("\xF1"), "\xF2");
        Bytes stun;
        // A STUN binding request: type 1, 36 bytes of attributes and the magic cookie. The 48 zero
        // bytes are the 12-byte transaction ID and these 36. The expected 32 bytes match a 20-byte
        // header with one 12-byte IPv4 address attribute.
        base::ByteWriter(stun).u16(1).u16(36).u32(0x2112A442).bytes(Bytes(48));
        peer.send(stun);
        EXPECT_EQ(peer.receive().size(), 32u);
    }
}

TEST_F(ServeTest, FloodOfHostsDoesntBlockOthers) {
    settings_.host_limit = 8;
    start();
    const FakeHost host(1), late(2);
    const Peer at_host = peer(), client = peer(), at_late(server_->address(), "127.9.0.1");
    enter(at_host, host);
    at_host.send(host.keepalive("TEST", at_host.address()));
    for (std::uint64_t i = 100; i < 140; ++i) {
        const std::string own = fmt::format("127.{}.0.1", 10 + i % 5);
        Peer(server_->address(), own.c_str()).send(FakeHost(i).registration("TEST"));
    }
    // This host comes after the flood, from an address that took no part in it.
    enter(at_late, late);
    for (const FakeHost* one : {&host, &late}) {
        EXPECT_THAT(client.ask("ZQ-RV1 REQUEST host_id=" + one->id), StartsWith("ZQ-RV1 RELAY"));
    }
}

// The forger sends from the address of a configured federation peer but never uses the federation
// secret, so it must stay within the limit for unknown senders.
TEST_F(ServeTest, ForgedRelayAddressDoesntRaiseTheLimits) {
    // Bound before the start, because its address goes into the settings.
    const base::UdpSocket forger = testing::loopback_socket();
    settings_.federation_peers = {{"HK", *forger.local_address()}};
    settings_.federation_secret = secret(3);
    start();
    const Instant started_at = base::monotonic_now();
    int answers = 0;
    std::array<std::uint8_t, 100> answer;
    const auto answered = [&](Duration timeout) {
        return forger.receive_from(answer, base::monotonic_now() + timeout).has_value();
    };
    for (int i = 0; i < 500; ++i) {
        EXPECT_TRUE(forger.send_to(bytes_of("\xF1"), server_->address()));
        // Waits at most 50 µs for each probe; the loop below collects the remaining answers until
        // 100 ms pass without one.
        answers += answered(50us);
    }
    while (answered(100ms)) ++answers;
    // A run of 150 ms gives 0 + 2 = 2, because even a short run can touch two different seconds;
    // 1.2 s give 3.
    const auto seconds = (base::monotonic_now() - started_at) / 1s + 2;  // includes partial seconds
    EXPECT_LE(answers, seconds * ControlShares::kPerUnknownSender);
}

// The controller first answers an address challenge and must then get replies, although 250 other
// addresses ask the same question without a pause.
TEST_F(ServeTest, ForgedRequestsDontBlockAVerifiedController) {
    start();
    const FakeHost host(1);
    const Peer at_host = peer(), client(server_->address(), "127.8.0.1");
    enter(at_host, host);
    const std::string question = "ZQ-RV1 REQUEST host_id=" + host.id;
    const auto flood = base::Thread::start("flood", [&](const std::stop_token& stop) {
        std::vector<Peer> forged;  // no address exceeds its limit
        forged.reserve(250);
        for (int i = 0; i < 250; ++i)
            forged.emplace_back(server_->address(), fmt::format("127.7.0.{}", i + 1).c_str());
        while (!stop.stop_requested()) {
            for (const Peer& each : forged) each.send(bytes_of(question));
        }
    });

    // Datagrams can get lost in the flood, so the question is sent up to three times, with 300 ms
    // for each answer. An empty result means that no try succeeded.
    const auto answered = [&](const auto& ask) {
        for (int tries = 0; tries < 3; ++tries) {
            ask();
            if (Bytes answer = client.receive(300ms); !answer.empty()) return answer;
        }
        return Bytes();
    };
    const auto challenge =
        Frame::decode(answered([&] { client.send(PayloadType::HsClientHello, host.connection_id, {}); }));
    ASSERT_TRUE(challenge);
    const auto token = protocol::parse_address_challenge(challenge->payload);
    ASSERT_TRUE(token);
    const std::string echo = protocol::build_address_echo(*token);
    // Returning the token shows that the client receives at its address. The test waits for no
    // confirmation and goes straight on to the questions.
    client.send(PayloadType::StunMsg, host.connection_id, to_bytes(bytes_of(echo)));
    for (int i = 0; i < 10; ++i) {
        EXPECT_FALSE(answered([&] { client.send(bytes_of(question)); }).empty()) << i;
    }
}

TEST_F(ServeTest, FloodsNeitherStopSessionsNorBlockNewOnes) {
    start();
    const FakeHost host(1), late(2), forger(3);
    const Peer at_host = peer(), client(server_->address(), "127.8.0.1");
    enter(at_host, host);
    // A single peer mixes four kinds of messages: a registration with a broken signature, lookups,
    // hellos and video frames for the registered host.
    const auto flood = base::Thread::start("flood", [&](const std::stop_token& stop) {
        const Peer attacker = peer();
        Bytes forged = forger.registration("TEST");
        forged[forged.size() - 70] ^= 1;  // inside the signature
        const Bytes hello = protocol::build_client_hello_v3({9}, {}, {}, {}).value();
        while (!stop.stop_requested()) {
            attacker.send(forged);
            attacker.send(bytes_of("ZQ-RV1 REQUEST host_id=" + host.id));
            attacker.send(PayloadType::HsClientHello, host.connection_id, hello);
            attacker.send(PayloadType::VideoChunk, host.connection_id, Bytes(100));
        }
    });

    // The late host and the client use addresses of their own, so that they share none with the
    // flooding peer.
    const Peer at_late(server_->address(), "127.9.0.1");
    enter(at_late, late);
    EXPECT_THAT(client.ask("ZQ-RV1 REQUEST host_id=" + late.id), StartsWith("ZQ-RV1 RELAY"));
    const Bytes hello = protocol::build_client_hello_v3({7}, {}, {}, {}).value();
    client.send(PayloadType::HsClientHello, late.connection_id, hello);
    // The nonce 7 tells this hello from those of the flood, which carry 9 and go to the other
    // host.
    EXPECT_EQ(at_late.receive_frame().payload, hello);
}

}  // namespace
}  // namespace quillomar::pop
