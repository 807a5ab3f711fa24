#include "pop/server/relay_table.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "protocol/handshake/handshake_records.h"

namespace quillomar::pop {
namespace {

using protocol::Frame;
using protocol::PayloadType;
using ::testing::ElementsAre;

constexpr std::uint64_t kCid = 7;

base::SocketAddress address(const char* text) { return base::SocketAddress::parse(text).value(); }
const base::SocketAddress kHost = address("192.0.2.1:21230");
const base::SocketAddress kClient = address("198.51.100.1:4000");

protocol::CandidateNonce nonce(std::uint8_t fill) {
    protocol::CandidateNonce nonce;
    nonce.fill(fill);
    return nonce;
}

Bytes hello(std::uint8_t fill) { return protocol::build_client_hello_v3(nonce(fill), {}, {}, {}).value(); }
Bytes host_hello(std::uint8_t fill) {
    Bytes payload = to_bytes(bytes_of("ZQ-HH-v2"));
    payload.resize(40, fill);
    return payload;
}

class RelayTableTest : public ::testing::Test {
 protected:
    RelayDecision send(const base::SocketAddress& source, PayloadType type, Bytes payload = {},
                       bool verified = false, std::uint64_t cid = kCid, std::uint16_t flags = 0) {
        Frame frame;
        frame.connection_id = cid;
        frame.payload_type = type;
        frame.flags = flags;
        frame.payload = std::move(payload);
        const Bytes datagram = frame.encode().value();
        return table_.route({protocol::FrameHeader::decode(datagram).value(), datagram}, source, verified,
                            now_);
    }
    /// Sends a frame of a running session.
    RelayDecision send_encrypted(const base::SocketAddress& source,
                                 PayloadType type = PayloadType::VideoChunk) {
        return send(source, type, {}, false, kCid, Frame::kFlagEncrypted);
    }
    /// Returns "dropped", or the destination of the frame.
    std::string destination_of(const RelayDecision& decision) {
        return decision.outcome == RelayOutcome::Forwarded ? decision.destination.text() : "dropped";
    }
    void connect(const base::SocketAddress& client, std::uint8_t fill = 1) {
        EXPECT_EQ(destination_of(send(client, PayloadType::HsClientHello, hello(fill))), kHost.text());
        EXPECT_EQ(destination_of(send(kHost, PayloadType::HsHostHello, host_hello(fill))), client.text());
        EXPECT_EQ(destination_of(send(kHost, PayloadType::HsHostAuth)), client.text());
    }
    std::vector<std::string_view> closings() {
        std::vector<std::string_view> reasons;
        for (const RelayEvent& event : table_.take_events()) {
            if (event.kind != RelayEventKind::ClientConfirmed) reasons.push_back(close_reason(event.kind));
        }
        return reasons;
    }

    RelayTable table_{2};
    Instant now_ = Instant() + 1h;
};

TEST_F(RelayTableTest, HostSelectsTheControllerByItsAnswer) {
    EXPECT_EQ(send(kClient, PayloadType::HsClientHello, hello(1)).outcome, RelayOutcome::UnknownConnection);
    ASSERT_TRUE(table_.enter_host(kCid, kHost, now_));

    const auto other = address("203.0.113.9:5000");
    EXPECT_EQ(destination_of(send(kClient, PayloadType::HsClientHello, hello(1))), kHost.text());
    EXPECT_EQ(destination_of(send(other, PayloadType::HsClientHello, hello(2))), kHost.text());
    EXPECT_EQ(send(other, PayloadType::VideoChunk).outcome, RelayOutcome::ThirdEndpoint);
    EXPECT_EQ(send(kHost, PayloadType::VideoChunk).outcome, RelayOutcome::NoRoute);
    EXPECT_EQ(send(kHost, PayloadType::HsHostHello, host_hello(3)).outcome, RelayOutcome::NoRoute);

    EXPECT_EQ(destination_of(send(kHost, PayloadType::HsHostHello, host_hello(2))), other.text());
    EXPECT_EQ(destination_of(send(kHost, PayloadType::VideoChunk)), other.text());
    EXPECT_EQ(destination_of(send(other, PayloadType::InputEvent)), kHost.text());
    EXPECT_EQ(send(kClient, PayloadType::InputEvent).outcome, RelayOutcome::ThirdEndpoint);
}

TEST_F(RelayTableTest, ChunkedAnswerConfirmsTheController) {
    table_.enter_host(kCid, kHost, now_);
    send(kClient, PayloadType::HsClientHello, hello(1));
    Bytes chunk(100, 9);
    const auto expected = nonce(1);
    std::copy(expected.begin(), expected.end(), chunk.begin() + 31);
    EXPECT_EQ(destination_of(send(kHost, PayloadType::HsChunk, chunk)), kClient.text());
    EXPECT_EQ(destination_of(send(kHost, PayloadType::HsChunk, Bytes(100, 9))), kClient.text());
}

TEST_F(RelayTableTest, CookiesReachEachCandidateAtALimitedRate) {
    table_.enter_host(kCid, kHost, now_);
    send(kClient, PayloadType::HsClientHello, hello(1));
    const Bytes retry = protocol::encode_hello_retry_v2(nonce(1), {}, Bytes(64)).value();
    for (int i = 0; i < 8; ++i) {
        EXPECT_EQ(destination_of(send(kHost, PayloadType::HsHelloRetryCookie, retry)), kClient.text());
    }
    EXPECT_EQ(send(kHost, PayloadType::HsHelloRetryCookie, retry).outcome, RelayOutcome::NoRoute);
    now_ += 1s;
    EXPECT_EQ(destination_of(send(kHost, PayloadType::HsHelloRetryCookie, retry)), kClient.text());
    EXPECT_EQ(send(kHost, PayloadType::VideoChunk).outcome, RelayOutcome::NoRoute) << "not confirmed yet";

    for (int i = 0; i < 7; ++i) send(kClient, PayloadType::HsClientHello, hello(1));
    EXPECT_EQ(destination_of(send(kClient, PayloadType::HsClientHello, hello(1))), kHost.text());
    EXPECT_EQ(send(kClient, PayloadType::HsClientHello, hello(1)).outcome, RelayOutcome::ThirdEndpoint);
}

TEST_F(RelayTableTest, AcceptedControllerKeepsItsSlotWhileItSends) {
    table_.enter_host(kCid, kHost, now_);
    connect(kClient);
    const auto other = address("203.0.113.9:5000");
    now_ += 4s;
    EXPECT_EQ(send(other, PayloadType::HsClientHello, hello(2)).outcome, RelayOutcome::ThirdEndpoint);

    const base::SocketAddress again{kClient.ip, 4001};
    connect(again, 3);
    EXPECT_THAT(closings(), ElementsAre("client_rebind"));
    now_ += 5s;
    EXPECT_EQ(destination_of(send(other, PayloadType::HsClientHello, hello(4))), kHost.text());
    EXPECT_EQ(destination_of(send_encrypted(kHost)), again.text())
        << "until the host accepts the other controller";
    connect(other, 4);
    EXPECT_THAT(closings(), ElementsAre("client_slot_reclaimed"));
}

TEST_F(RelayTableTest, ControllerOfTheSameAddressCantTakeOverASession) {
    const base::SocketAddress neighbour{kClient.ip, 4001};
    table_.enter_host(kCid, kHost, now_);
    send(kClient, PayloadType::HsClientHello, hello(1));
    send(neighbour, PayloadType::HsClientHello, hello(2));
    send(kHost, PayloadType::HsHostHello, host_hello(1));
    send(neighbour, PayloadType::HsClientHello, hello(2));
    EXPECT_EQ(destination_of(send(kHost, PayloadType::HsHostAuth)), kClient.text());
    EXPECT_EQ(destination_of(send(kHost, PayloadType::HsHostHello, host_hello(2))), kClient.text())
        << "too late";

    const auto send_encrypted = [&](bool client, bool host) {
        for (int i = 0; i < 10; ++i) {
            now_ += 500ms;
            if (client) send(kClient, PayloadType::InputEvent);
            if (host) send(kHost, PayloadType::VideoChunk);
        }
    };
    send_encrypted(true, true);
    EXPECT_EQ(send(neighbour, PayloadType::HsClientHello, hello(3)).outcome, RelayOutcome::ThirdEndpoint);
    EXPECT_THAT(closings(), ElementsAre());

    send_encrypted(false, true);  // the controller was killed and connects again
    connect(neighbour, 4);
    send_encrypted(true, true);
    now_ += 1500ms;  // the controller has ended the session
    connect(kClient, 5);
    EXPECT_THAT(closings(), ElementsAre("client_rebind", "client_rebind"));
}

TEST_F(RelayTableTest, IncompleteHandshakeLosesTheSlot) {
    table_.enter_host(kCid, kHost, now_);
    send(kClient, PayloadType::HsClientHello, hello(1));
    send(kHost, PayloadType::HsHostHello, host_hello(1));
    const auto other = address("203.0.113.9:5000");
    EXPECT_EQ(send(other, PayloadType::HsClientHello, hello(2)).outcome, RelayOutcome::ThirdEndpoint);
    now_ += 2s;
    connect(other, 2);
}

TEST_F(RelayTableTest, ClosedSessionFreesTheSlot) {
    table_.enter_host(kCid, kHost, now_);
    const base::SocketAddress other = address("203.0.113.9:5000");
    connect(kClient, 1);
    now_ += 5s;
    send_encrypted(kHost, PayloadType::ControlClose);
    now_ += 200ms;
    send(kClient, PayloadType::InputEvent);  // was in flight
    connect(other, 2);
    send_encrypted(other, PayloadType::ControlClose);
    now_ += 1s;
    send(other, PayloadType::InputEvent);  // so the end of the session was forged
    EXPECT_EQ(send(kClient, PayloadType::HsClientHello, hello(3)).outcome, RelayOutcome::ThirdEndpoint);
}

TEST_F(RelayTableTest, SessionContinuesAfterARestart) {
    const base::SocketAddress unknown_peer = address("203.0.113.9:5000");
    table_.enter_host(kCid, kHost, now_);
    EXPECT_EQ(destination_of(send_encrypted(kClient)), "dropped") << "the host has no session";
    EXPECT_EQ(destination_of(send_encrypted(kHost)), "dropped");
    EXPECT_EQ(destination_of(send(kClient, PayloadType::HsClientAuth)), "dropped")
        << "a ClientAuth isn't part of a session";
    EXPECT_EQ(destination_of(send_encrypted(unknown_peer)), kHost.text());
    EXPECT_EQ(destination_of(send_encrypted(kClient)), "dropped");
    for (int i = 0; i < 3; ++i) {
        now_ += 500ms;
        EXPECT_EQ(destination_of(send_encrypted(unknown_peer)), kHost.text());
        EXPECT_EQ(destination_of(send_encrypted(kHost)), unknown_peer.text());
    }
    EXPECT_EQ(destination_of(send_encrypted(kClient)), kHost.text())
        << "the host hasn't answered the other sender";
    send_encrypted(kHost, PayloadType::InputAck);  // the receiver is unknown
    now_ += 1500ms;
    send_encrypted(kHost);
    EXPECT_EQ(destination_of(send_encrypted(unknown_peer)), kHost.text());
    now_ += 1500ms;
    send_encrypted(kHost);
    EXPECT_EQ(destination_of(send_encrypted(kClient)), kHost.text());
    now_ += 500ms;
    EXPECT_EQ(destination_of(send_encrypted(kHost, PayloadType::ControlPing)), kClient.text());
    now_ += 2s;
    EXPECT_EQ(destination_of(send_encrypted(kHost)), kClient.text());
    EXPECT_EQ(destination_of(send_encrypted(unknown_peer)), "dropped");

    now_ += 3s;
    connect(unknown_peer, 1);
    now_ += 10s;
    send_encrypted(kHost);
    EXPECT_EQ(destination_of(send_encrypted(kClient)), "dropped")
        << "the relay saw the start of that session";
}

TEST_F(RelayTableTest, FloodFromManyPortsDoesntBlockRecoveryAfterRestart) {
    table_.enter_host(kCid, kHost, now_);
    send_encrypted(kHost);
    bool resumes_session = false;
    for (std::uint16_t port = 1; port < 300 && !resumes_session; ++port) {
        now_ += 10ms;
        send_encrypted({base::IpAddress::v4(203, 0, 113, 9), port});
        send_encrypted(kHost);
        if (port % 50 == 0)
            resumes_session =
                destination_of(send_encrypted(kClient, PayloadType::ControlPing)) == kHost.text();
    }
    EXPECT_TRUE(resumes_session);
    EXPECT_EQ(destination_of(send_encrypted(kHost, PayloadType::ControlPing)), kClient.text());
}

TEST_F(RelayTableTest, UnknownSenderCantBlockReconnectingAfterRestart) {
    table_.enter_host(kCid, kHost, now_);
    send_encrypted(kHost);
    EXPECT_EQ(destination_of(send_encrypted(address("203.0.113.9:5000"))), kHost.text());
    EXPECT_EQ(destination_of(send(kClient, PayloadType::HsClientHello, hello(1), true)), kHost.text());
    EXPECT_EQ(destination_of(send(kHost, PayloadType::HsHostHello, host_hello(1))), kClient.text());
}

TEST_F(RelayTableTest, BusyNoticeIsForwardedIfThereIsOneCandidate) {
    table_.enter_host(kCid, kHost, now_);
    EXPECT_EQ(destination_of(send(kHost, PayloadType::ControlClose)), "dropped");
    send(kClient, PayloadType::HsClientHello, hello(1));
    EXPECT_EQ(destination_of(send(kHost, PayloadType::ControlClose)), kClient.text());
    const auto again = address("198.51.100.1:4001");
    send(again, PayloadType::HsClientHello, hello(2));
    EXPECT_EQ(destination_of(send(kHost, PayloadType::ControlClose)), again.text());
    EXPECT_EQ(destination_of(send_encrypted(kHost, PayloadType::ControlClose)), "dropped")
        << "encrypted frames belong to a session";
    send(address("203.0.113.9:5000"), PayloadType::HsClientHello, hello(3));
    EXPECT_EQ(destination_of(send(kHost, PayloadType::ControlClose)), "dropped")
        << "ambiguous with two candidates";
}

TEST_F(RelayTableTest, VerifiedCandidateLearnsThatTheHostIsBusy) {
    table_.enter_host(kCid, kHost, now_);
    connect(kClient);
    const base::SocketAddress other = address("203.0.113.9:5000");
    EXPECT_EQ(destination_of(send(other, PayloadType::HsClientHello, hello(2))), "dropped");
    EXPECT_EQ(destination_of(send(other, PayloadType::HsClientHello, hello(2), true)), kHost.text());
    EXPECT_EQ(destination_of(send_encrypted(kHost)), kClient.text());
    EXPECT_EQ(destination_of(send(kHost, PayloadType::ControlClose)), other.text());
    EXPECT_EQ(destination_of(send_encrypted(kHost)), kClient.text());
    int passed = 0;
    for (std::uint8_t number = 10; number < 100; ++number)
        passed +=
            destination_of(send(other, PayloadType::HsClientHello, hello(number), true)) == kHost.text();
    EXPECT_EQ(passed, 7) << "a flood doesn't disturb the session";
}

TEST_F(RelayTableTest, CandidatesTakeTurnsWithTheHandshake) {
    table_.enter_host(kCid, kHost, now_);
    const base::SocketAddress unknown_peer = address("203.0.113.9:5000");
    std::uint8_t number = 10;
    const auto begin = [&](const base::SocketAddress& who) {  // returns the destination of the host's answer
        send(who, PayloadType::HsClientHello, hello(++number), true);
        return destination_of(send(kHost, PayloadType::HsHostHello, host_hello(number)));
    };
    EXPECT_EQ(begin(unknown_peer), unknown_peer.text());
    // the unknown peer never completes its handshake, but starts the next one in time
    for (int i = 0; i < 5; ++i) {
        now_ += 300ms;
        EXPECT_EQ(begin(kClient), unknown_peer.text());
        EXPECT_EQ(begin(unknown_peer), unknown_peer.text());
    }
    now_ += 500ms;
    EXPECT_EQ(begin(unknown_peer), unknown_peer.text());
    EXPECT_EQ(begin(kClient), kClient.text());

    // no other controller waits now, so one that lost its turn to a bad connection gets another one
    now_ += 2s;
    EXPECT_EQ(begin(kClient), kClient.text());
}

TEST_F(RelayTableTest, SilentControllersHaveToWaitForOthersAfterOneTurn) {
    table_.enter_host(kCid, kHost, now_);
    const auto silent = [](int number) {
        return base::SocketAddress{base::IpAddress::v4(10, 0, 0, static_cast<std::uint8_t>(number)), 1};
    };
    std::uint8_t number = 0;
    const auto knock = [&](const base::SocketAddress& who) {
        return destination_of(send(who, PayloadType::HsClientHello, hello(++number), true));
    };
    for (int i = 1; i <= 20; ++i) {
        EXPECT_EQ(knock(silent(i)), kHost.text());
        send(kHost, PayloadType::HsHostHello, host_hello(number));
        now_ += 2s;
    }
    for (std::uint16_t session = 1; session <= 2; ++session) {
        const base::SocketAddress client{kClient.ip, session};
        EXPECT_EQ(knock(client), kHost.text());
        const std::uint8_t own = number;
        EXPECT_EQ(knock(silent(1)), "dropped") << session;
        send(kHost, PayloadType::HsHostHello, host_hello(own));
        send(kHost, PayloadType::HsFinished);
        send_encrypted(client, PayloadType::ControlClose);
        now_ += 1s;
    }
}

TEST_F(RelayTableTest, UnansweredHellosDontEvictACandidate) {
    table_.enter_host(kCid, kHost, now_);
    send(kClient, PayloadType::HsClientHello, hello(1), true);
    send(kHost, PayloadType::HsHostHello, host_hello(1));  // gets lost
    const auto unknown_peer = address("203.0.113.9:5000");
    for (std::uint8_t number = 10; number < 20; ++number) {
        now_ += 500ms;
        send(unknown_peer, PayloadType::HsClientHello, hello(number), true);
    }
    const base::SocketAddress again{kClient.ip, 4001};
    EXPECT_EQ(destination_of(send(again, PayloadType::HsClientHello, hello(2), true)), kHost.text());
}

TEST_F(RelayTableTest, ForgedHellosDontBlockAController) {
    table_.enter_host(kCid, kHost, now_);
    const auto flood = [&](int from) {
        for (int i = from; i < from + 20; ++i) {
            send({base::IpAddress::v4(10, 0, 0, static_cast<std::uint8_t>(i)), 1}, PayloadType::HsClientHello,
                 hello(static_cast<std::uint8_t>(i)));
        }
    };
    flood(10);
    EXPECT_EQ(send(kClient, PayloadType::HsClientHello, hello(1)).outcome, RelayOutcome::ThirdEndpoint);
    EXPECT_EQ(destination_of(send(kClient, PayloadType::HsClientHello, hello(1), true)), kHost.text());
    flood(40);
    EXPECT_EQ(destination_of(send(kHost, PayloadType::HsHostHello, host_hello(1))), kClient.text());
}

TEST_F(RelayTableTest, OneAddressCantTakeAllSlots) {
    table_.enter_host(kCid, kHost, now_);
    for (std::uint8_t i = 10; i < 30; ++i) {
        send({base::IpAddress::v4(10, 0, 0, 1), i}, PayloadType::HsClientHello, hello(i), true);
    }
    EXPECT_EQ(destination_of(send(kClient, PayloadType::HsClientHello, hello(1), true)), kHost.text());
    EXPECT_EQ(destination_of(send(kHost, PayloadType::HsHostHello, host_hello(1))), kClient.text());
}

TEST_F(RelayTableTest, CandidatesThatTheHostDoesntAnswerDontBlockOthers) {
    table_.enter_host(kCid, kHost, now_);
    for (std::uint8_t i = 10; i < 18; ++i)
        send({base::IpAddress::v4(10, 0, 0, i), 1}, PayloadType::HsClientHello, hello(i), true);
    const auto knock = [&] { return send(kClient, PayloadType::HsClientHello, hello(1), true); };
    EXPECT_EQ(knock().outcome, RelayOutcome::ThirdEndpoint) << "the host may still answer the others";
    now_ += 2s;
    EXPECT_EQ(destination_of(knock()), kHost.text());
    EXPECT_EQ(destination_of(send(kHost, PayloadType::HsHostHello, host_hello(1))), kClient.text());
}

TEST_F(RelayTableTest, CandidateCanChangeItsPortFourTimes) {
    table_.enter_host(kCid, kHost, now_);
    for (std::uint16_t port = 1; port <= 5; ++port) {
        EXPECT_EQ(destination_of(send({kClient.ip, port}, PayloadType::HsClientHello, hello(1))),
                  kHost.text());
    }
    EXPECT_EQ(send({kClient.ip, 6}, PayloadType::HsClientHello, hello(1)).outcome,
              RelayOutcome::ThirdEndpoint);
    EXPECT_EQ(send({address("203.0.113.9:1").ip, 5}, PayloadType::HsClientHello, hello(1)).outcome,
              RelayOutcome::ThirdEndpoint);
}

TEST_F(RelayTableTest, SessionContinuesWhenItsHostMoves) {
    table_.enter_host(kCid, kHost, now_);
    connect(kClient);
    send(kClient, PayloadType::InputEvent, Bytes(42));
    table_.take_events();
    const auto moved = address("192.0.2.1:999");
    EXPECT_TRUE(table_.refresh_live(kCid, kHost, now_));
    table_.enter_host(kCid, moved, now_);
    EXPECT_FALSE(table_.host(kCid)->live);
    EXPECT_FALSE(table_.refresh_live(kCid, kHost, now_));
    EXPECT_EQ(destination_of(send(kClient, PayloadType::InputEvent)), moved.text());
    EXPECT_EQ(destination_of(send(moved, PayloadType::VideoChunk)), kClient.text());
    EXPECT_EQ(send(kHost, PayloadType::VideoChunk).outcome, RelayOutcome::ThirdEndpoint);
    const auto events = table_.take_events();
    ASSERT_EQ(events.size(), 2u);
    EXPECT_EQ(events[0].kind, RelayEventKind::AuthorizationReplaced);
    EXPECT_EQ(events[0].bytes_client_to_host, 100u);
    EXPECT_EQ(events[1].kind, RelayEventKind::ClientConfirmed);
}

TEST_F(RelayTableTest, SilentHostsExpire) {
    EXPECT_TRUE(table_.enter_host(kCid, kHost, now_));
    EXPECT_TRUE(table_.enter_host(8, kHost, now_));
    EXPECT_FALSE(table_.enter_host(9, kHost, now_)) << "full";
    EXPECT_TRUE(table_.enter_host(8, kHost, now_)) << "a known host needs no free slot";
    now_ += 179s;
    EXPECT_THAT(table_.prune_expired(now_), ElementsAre());
    EXPECT_TRUE(table_.refresh_live(8, kHost, now_));
    now_ += 1s;
    EXPECT_THAT(table_.prune_expired(now_), ElementsAre(kCid));
    EXPECT_TRUE(table_.enter_host(9, kHost, now_));
}

TEST_F(RelayTableTest, SilentControllerExpiresAndSessionKeepsItsHost) {
    table_.enter_host(kCid, kHost, now_);
    now_ += 170s;
    connect(kClient);
    now_ += 20s;
    send(kClient, PayloadType::InputEvent);
    EXPECT_THAT(table_.prune_expired(now_), ElementsAre());
    EXPECT_EQ(table_.sessions(), 1u);
    now_ += 30s;
    EXPECT_THAT(table_.prune_expired(now_), ElementsAre(kCid));
    EXPECT_THAT(closings(), ElementsAre("client_slot_reclaimed"));
    EXPECT_EQ(table_.sessions(), 0u);
    EXPECT_FALSE(table_.remove(kCid));
}

TEST_F(RelayTableTest, CorruptFramesDoNoHarm) {
    table_.enter_host(kCid, kHost, now_);
    std::vector<Bytes> sound;
    for (auto& [type, payload] : std::vector<std::pair<PayloadType, Bytes>>{
             {PayloadType::HsClientHello, hello(1)},
             {PayloadType::HsHostHello, host_hello(1)},
             {PayloadType::HsChunk, host_hello(1)},
             {PayloadType::HsHelloRetryCookie, *protocol::encode_hello_retry_v2(nonce(1), {}, Bytes(64))}}) {
        Frame frame;
        frame.connection_id = kCid;
        frame.payload_type = type;
        frame.extensions = {protocol::Extension::session()};
        frame.payload = payload;
        sound.push_back(frame.encode().value());
    }
    std::mt19937 random(1);
    for (int i = 0; i < 20'000; ++i) {
        Bytes datagram = sound[random() % sound.size()];
        if (random() % 4 == 0) datagram.resize(random() % datagram.size());
        for (unsigned spoiled = random() % 4; spoiled > 0 && !datagram.empty(); --spoiled) {
            datagram[random() % datagram.size()] = static_cast<std::uint8_t>(random());
        }
        const auto frame = RelayedFrame::read(datagram);
        now_ += 1ms;
        if (frame) table_.route(*frame, random() % 2 ? kHost : kClient, false, now_);
        table_.prune_expired(now_);
    }
}

}  // namespace
}  // namespace quillomar::pop
