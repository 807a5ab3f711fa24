#include "client/connect/connect.h"

#include <gtest/gtest.h>

#include <atomic>
#include <deque>
#include <set>
#include <thread>

#include "base/testing/environment.h"
#include "base/testing/eventually.h"
#include "base/testing/temporary_folder.h"
#include "client/connect/last_good_path.h"
#include "client/keys/controller_key.h"
#include "client/testing/key_store.h"
#include "client/testing/scripted_relay.h"
#include "protocol/control/control_close.h"
#include "protocol/handshake/handshake_chunks.h"
#include "protocol/relay/relay_attach.h"
#include "protocol/relay/relay_frame.h"
#include "protocol/relay/rendezvous_reply.h"
#include "protocol/relay/rendezvous_request.h"
#include "transport/connection_diagnostics.h"
#include "transport/testing/loopback_host.h"

namespace quillomar::client {
namespace {

using protocol::Frame;
using protocol::PayloadType;

/// A host with its own socket. Accepts each message of a handshake only once, but sends cookies repeatedly. A
/// ClientHello with a cookie starts a new handshake, even from the same address.
class UdpHost {
 public:
    explicit UdpHost(const base::SocketAddress& address = testing::kLoopback)
        : socket_(base::UdpSocket::bind(address).value()) {
        host.trusted = {transport::DeviceKeySigner(testing::seed(2)).public_key()};
    }
    ~UdpHost() {
        ended_ = true;
        if (thread_.joinable()) thread_.join();
    }
    void start() {
        thread_ = std::thread([this] {
            while (!ended_) serve();
        });
    }

    ConnectParams params(Duration timeout = 20s) const {
        return {.host_id = host.identity.device_id,
                .device_signing_key = testing::seed(2),
                .password = std::nullopt,
                .timeout = timeout,
                .local_bind_address = testing::kLoopback,
                .direct_address = socket_.local_address().value(),
                .pop_override = std::nullopt};
    }

    testing::LoopbackHost host;
    int lost_datagram = -1;  ///< counted in both directions
    Duration password_takes{};
    Duration round_trip{};
    std::optional<Frame> forged_answer;  ///< an attacker sends it after each message, before the host answers
    std::atomic<int> passwords = 0;

 private:
    bool loses() { return datagrams_++ == lost_datagram; }

    void serve() {
        std::array<std::uint8_t, Frame::kMaxLen> buffer;
        const auto received = socket_.receive_from(buffer, base::monotonic_now() + 10ms);
        const Instant now = base::monotonic_now();
        if (received && !loses()) {
            if (forged_answer) socket_.send_to(forged_answer->encode().value(), received->source).value();
            const ByteView datagram = ByteView(buffer).first(received->size);
            in_flight_.push_back({now + round_trip, Frame::decode(datagram).value(), received->source});
        }
        for (; !in_flight_.empty() && in_flight_.front().arrival <= now; in_flight_.pop_front())
            take(in_flight_.front().frame, in_flight_.front().source);
    }
    void take(const Frame& frame, const base::SocketAddress& source) {
        bool requires_cookie = false;
        if (frame.payload_type == PayloadType::HsClientHello) {
            const auto hello = protocol::parse_client_hello_v3(frame.payload).value();
            requires_cookie = hello.cookie.empty();
            if (!requires_cookie && std::exchange(attempt_, hello.candidate_nonce) != hello.candidate_nonce)
                taken_.clear();
        }
        if (!requires_cookie && !taken_.insert(frame.payload_type).second) return;
        if (frame.payload_type == PayloadType::AuthPassword) {
            ++passwords;
            std::this_thread::sleep_for(password_takes);
        }
        EXPECT_TRUE(host.send_frame(frame));
        for (; !host.arrived.empty(); host.arrived.pop_front()) {
            if (loses()) continue;
            EXPECT_TRUE(socket_.send_to(host.arrived.front().encode().value(), source));
        }
    }

    struct InFlight {
        Instant arrival;
        Frame frame;
        base::SocketAddress source;
    };

    base::UdpSocket socket_;
    std::deque<InFlight> in_flight_;
    std::set<PayloadType> taken_;
    protocol::CandidateNonce attempt_{};
    int datagrams_ = 0;
    std::atomic<bool> ended_ = false;
    std::thread thread_;
};

std::string failure(const ConnectParams& params, const transport::ConnectionSigner* custody = nullptr) {
    const auto session = connect_blocking_with_controller_custody(params, custody);
    return session ? "" : transport::message(session.error());
}

TEST(Connect, SucceedsWhicheverDatagramIsLost) {
    constexpr int kDatagrams = 8;
    std::vector<std::thread> attempts;
    for (int lost = -1; lost < kDatagrams; ++lost) {
        attempts.emplace_back([lost] {
            UdpHost host;
            host.lost_datagram = lost;
            host.start();
            const auto session = connect_blocking_with_controller_custody(host.params());
            ASSERT_TRUE(session) << lost << ": " << transport::message(session.error());
            EXPECT_EQ((*session)->path(), ConnectionPath::ManualDirect);
        });
    }
    for (auto& attempt : attempts) attempt.join();
}

TEST(Connect, ReachesAnIpv6Host) {
    UdpHost host(base::SocketAddress::parse("[::1]:0").value());
    host.start();
    ConnectParams params = host.params();
    params.local_bind_address = {};
    EXPECT_EQ(failure(params), "");
}

TEST(Connect, AcceptsTheLastMessagesInAnyOrder) {
    UdpHost host;
    host.host.network = [held_back = std::vector<Frame>()](const Frame& frame) mutable {
        if (frame.payload_type == PayloadType::HsHostAuth) {
            held_back = {frame};
            return std::vector<Frame>();
        }
        std::vector<Frame> arriving = std::exchange(held_back, {});
        arriving.insert(arriving.begin(), frame);
        return arriving;
    };
    host.start();
    EXPECT_EQ(failure(host.params(300ms)), "");
}

TEST(Connect, SendsThePasswordOnceAndWaitsForTheResult) {
    UdpHost host;
    host.host.trusted.clear();
    host.host.password = "correct horse";
    host.password_takes = 1s;
    host.start();
    ConnectParams params = host.params();
    params.password = protocol::AuthPasswordSubmit{0, {'w', 'r', 'o', 'n', 'g'}};
    EXPECT_EQ(failure(params), "protocol: authorization password denied");
    const ByteView right = bytes_of("correct horse");
    params.password->password.assign(right.begin(), right.end());
    EXPECT_EQ(failure(params), "");
    EXPECT_EQ(host.passwords, 2);
}

TEST(Connect, ReachesAHostWithHighLatency) {
    UdpHost host;
    host.round_trip = 2s;
    host.start();
    EXPECT_EQ(failure(host.params(10s)), "");
}

TEST(Connect, TimesOutOnASilentHost) {
    const UdpHost silent;
    EXPECT_TRUE(testing::takes_less_than(3s, [&] {
        const Instant start = base::monotonic_now();
        EXPECT_EQ(failure(silent.params(700ms)),
                  "rendezvous: expected HsHelloRetryCookie, skipped 0 stale frame(s), timed out");
        EXPECT_GE(base::monotonic_now() - start, 700ms);
    }));
}

Frame busy_notice() {
    Frame notice;
    notice.payload_type = PayloadType::ControlClose;
    notice.payload = protocol::ControlCloseBody{protocol::ControlCloseBody::kHostBusy, {}}.encode();
    return notice;
}

TEST(Connect, ReportsABusyHostSoon) {
    UdpHost host;
    host.host.network = [](const Frame& frame) {
        return std::vector{frame.payload_type == PayloadType::HsChunk ? busy_notice() : frame};
    };
    host.start();
    EXPECT_TRUE(testing::takes_less_than(5s, [&] {
        EXPECT_EQ(failure(host.params()), "rendezvous: host busy: another controller holds this host");
    }));
}

TEST(Connect, IgnoresForgedOrTemporaryRefusals) {
    UdpHost host;
    host.host.network = [chunks = 0](const Frame& frame) mutable -> std::vector<Frame> {
        if (frame.payload_type != PayloadType::HsChunk) return {frame};
        const int attempt = chunks++ / 2;  // the HostHello consists of two datagrams
        if (attempt == 0) return {};
        if (attempt <= 3) return {busy_notice()};
        return {busy_notice(), frame};
    };
    host.start();
    EXPECT_EQ(failure(host.params()), "");
}

TEST(Connect, IgnoresForgedHostHellos) {
    constexpr auto kHello = static_cast<std::uint16_t>(PayloadType::HsHostHello);
    const Bytes junk(200, 7);
    const Bytes junk_in_chunk = protocol::fragment_handshake_message(9, kHello, junk).value().front();
    struct Case {
        PayloadType type;
        Bytes payload;
        int copies, attacked_attempts;
        const char* failure;
    };
    const Case cases[] = {
        {PayloadType::HsHostHello, junk, 20, 100, ""},
        {PayloadType::HsChunk, junk_in_chunk, 1, 1, ""},
        {PayloadType::HsChunk, junk_in_chunk, 1, 100, "protocol: unsupported_host_hello_version"}};
    for (const Case& test : cases) {
        UdpHost host;
        host.host.network = [&, attempt = 0](const Frame& frame) mutable {
            std::vector<Frame> arriving{frame};
            if (frame.payload_type == PayloadType::HsHelloRetryCookie &&
                ++attempt <= test.attacked_attempts) {
                const Frame forged =
                    transport::handshake_frame(frame.connection_id, test.type, 1, test.payload);
                arriving.insert(arriving.end(), test.copies, forged);
            }
            return arriving;
        };
        host.start();
        EXPECT_EQ(failure(host.params()), test.failure) << test.attacked_attempts;
    }
}

TEST(Connect, AcceptsADenialOnlyIfNoOtherAnswerFollows) {
    UdpHost host;
    host.host.network = [](const Frame& frame) {
        Frame denial;
        denial.connection_id = frame.connection_id;
        denial.payload_type = PayloadType::HsCandidateFailed;
        return std::vector{denial, frame};
    };
    host.start();
    EXPECT_EQ(failure(host.params()), "");

    for (const PayloadType denied : {PayloadType::HsClientHello, PayloadType::HsClientAuth}) {
        UdpHost denying;
        denying.host.trusted.clear();
        if (denied == PayloadType::HsClientHello) {
            denying.host.network = [](Frame frame) {
                if (frame.payload_type == PayloadType::HsChunk)
                    frame = transport::handshake_frame(frame.connection_id, PayloadType::HsCandidateFailed, 2,
                                                       {});
                return std::vector{frame};
            };
        }
        denying.start();
        EXPECT_TRUE(testing::takes_less_than(3s, [&] {
            EXPECT_EQ(failure(denying.params()), "authorization denied: host_authorization_denied");
        }));
    }
}

TEST(Connect, IgnoresForgedDenialsAndRefusalsLongBeforeTheAnswer) {
    for (const PayloadType type : {PayloadType::HsCandidateFailed, PayloadType::ControlClose}) {
        UdpHost host;
        host.round_trip = 1s;
        host.forged_answer = type == PayloadType::ControlClose
                                 ? busy_notice()
                                 : transport::handshake_frame(host.host.connection_id, type, 4, {});
        host.start();
        EXPECT_EQ(failure(host.params(10s)), "") << base::debug(type);
    }
}

TEST(Connect, RejectsInvalidParameters) {
    const UdpHost host;
    ConnectParams params = host.params();
    params.timeout = 0s;
    EXPECT_EQ(failure(params), "io: cannot set a 0 duration timeout");
    params = host.params();
    params.host_id = "0123456789abcdeg";
    EXPECT_EQ(failure(params), "protocol: cannot derive connection_id from host_id");
}

/// A relay that directs all requests to the same host.
class HostBehindRelay : public ::testing::Test {
 protected:
    HostBehindRelay() {
        offer_.addr = *base::SocketAddress::parse("127.0.0.1:9");
        offer_.region = "SG";
        // other tests have connected to it
        LastGoodPaths::instance().forget(host_.host.identity.device_id);
    }

    std::vector<std::string> answer(ByteView datagram) const {
        if (datagram.size() == 1) return {"\xF2"};
        const auto request = protocol::parse_rv1_request(datagram);
        if (!request) return {};
        return {protocol::build_rv1_relay_reply(offer_, testing::seed(11), base::unix_time_us(), "c", {})};
    }
    ConnectParams params(Duration timeout, const std::vector<protocol::PopEndpoint>& relays) const {
        ConnectParams params = host_.params(timeout);
        params.direct_address.reset();
        params.fetched_directory.emplace().entries = relays;
        return params;
    }
    /// Returns the path to the host, or the error.
    std::string connect(Duration timeout = 2s) {
        const testing::ScriptedRelay relay(
            [this](ByteView datagram, const auto&) { return answer(datagram); });
        protocol::PopEndpoint entry = relay.entry();
        entry.capabilities = {"tcp_relay"};
        entry.secondary_addr_literal = tcp_relay_.local_address()->text();
        const auto session = connect_blocking_with_controller_custody(params(timeout, {entry}));
        return session ? base::debug((*session)->path()) : transport::message(session.error());
    }

    /// Serves the next controller that connects to the relay's TCP port, after it has proved its identity.
    /// Sends the given answers to each of its frames.
    void serve_over_tcp(const std::function<std::vector<Frame>(const Frame&)>& answers) const {
        auto accepted = tcp_relay_.accept(base::monotonic_now() + 3s);
        if (!accepted) return;
        transport::TcpFrameTransport leg(std::make_shared<base::TcpStream>(std::move(accepted->stream)));
        const auto receive = [&] {
            const auto received =
                leg.recv_frame_for_handshake_drain(base::monotonic_now() + testing::kTimeout);
            return received ? std::optional(std::get<Frame>(*received)) : std::nullopt;
        };
        const auto request = receive();
        if (!request) return;
        const Bytes challenge = protocol::encode_tcp_attach_challenge_v1({{}, base::unix_time_us()});
        EXPECT_TRUE(leg.send_frame(protocol::relay_frame(request->connection_id, challenge)));
        receive();  // the attach request
        while (const auto frame = receive())
            for (const Frame& answer : answers(*frame)) (void)leg.send_frame(answer);
    }

    const testing::TemporaryFolder home_;
    testing::ScopedEnvironment environment_;
    UdpHost host_;
    const base::UdpSocket silent_host_ = testing::loopback_socket();
    const base::TcpListener tcp_relay_ = base::TcpListener::bind(testing::kLoopback).value();
    protocol::RelayOffer offer_;
};

TEST_F(HostBehindRelay, IsFoundByIdAlone) {
    host_.start();
    offer_.host_addr = host_.params().direct_address;
    EXPECT_EQ(connect(), "Direct");
}

TEST_F(HostBehindRelay, IsReachedThroughTheRelayIfNotDirectly) {
    host_.start();
    offer_.host_addr = silent_host_.local_address().value();
    offer_.addr = *host_.params().direct_address;  // the relay forwards everything to this address
    EXPECT_EQ(connect(), "Relay");

    offer_.host_addr.reset();
    offer_.tcp_relay = true;  // accepts the connection, but never answers
    EXPECT_EQ(connect(), "Relay");
    environment_.set("QUILLOMAR_CONNECT_FORCE_RELAY", "1");
    offer_.tcp_relay = false;
    offer_.host_addr = host_.params().direct_address;
    EXPECT_EQ(connect(), "Relay");
}

TEST_F(HostBehindRelay, IsntRetriedAfterItRefusesTheController) {
    host_.host.trusted.clear();
    host_.start();
    offer_.host_addr = host_.params().direct_address;
    EXPECT_TRUE(testing::takes_less_than(
        3s, [&] { EXPECT_EQ(connect(20s), "authorization denied: host_authorization_denied"); }));
}

TEST_F(HostBehindRelay, ReportsImmediatelyThatItIsBusy) {
    offer_.tcp_relay = true;
    EXPECT_TRUE(testing::takes_less_than(3s, [&] {
        const auto relay = base::Thread::start("tcp relay", [&] {
            serve_over_tcp([](const Frame& frame) {
                EXPECT_EQ(frame.payload_type, PayloadType::HsClientHello);
                return std::vector{busy_notice()};
            });
        });
        EXPECT_EQ(connect(20s), "rendezvous: host busy: another controller holds this host");
    }));
}

TEST_F(HostBehindRelay, IsSoonReachedOverTcpIfThereIsNoDirectPath) {
    offer_.tcp_relay = true;
    offer_.host_addr = silent_host_.local_address().value();
    EXPECT_TRUE(testing::takes_less_than(1500ms, [&] {
        LastGoodPaths::instance().forget(host_.host.identity.device_id);
        const auto relay = base::Thread::start("tcp relay", [&] {
            serve_over_tcp([this](const Frame& frame) {
                const bool session_has_begun = (frame.flags & Frame::kFlagEncrypted) != 0;
                EXPECT_TRUE(session_has_begun || host_.host.send_frame(frame));
                const auto arrived = std::exchange(host_.host.arrived, {});
                return std::vector<Frame>(arrived.begin(), arrived.end());
            });
        });
        EXPECT_EQ(connect(20s), "RelayTcp");
    }));
}

TEST_F(HostBehindRelay, IsSoonReachedOverUdpIfTheTcpRelayIsSilent) {
    host_.start();
    offer_.tcp_relay = true;
    offer_.addr = *host_.params().direct_address;
    for (const bool direct_path : {true, false}) {
        if (direct_path) offer_.host_addr = silent_host_.local_address().value();
        EXPECT_TRUE(testing::takes_less_than(5s, [&] {
            const auto relay = base::Thread::start(
                "tcp relay", [&] { serve_over_tcp([](const Frame&) { return std::vector<Frame>(); }); });
            EXPECT_EQ(connect(20s), "Relay");
        }));
        offer_.host_addr.reset();
    }
}

TEST_F(HostBehindRelay, IsReachedThroughTheRelayImmediatelyIfNothingCanBeSentToIt) {
    host_.start();
    offer_.tcp_relay = true;
    offer_.host_addr = base::SocketAddress::parse("192.0.2.1:9");  // unreachable from a loopback address
    offer_.addr = *host_.params().direct_address;
    EXPECT_TRUE(testing::eventually("an immediate connection", [&] {
        LastGoodPaths::instance().forget(host_.host.identity.device_id);
        const Instant start = base::monotonic_now();
        std::atomic<Duration> connected_after = Duration::max();
        {
            const auto relay = base::Thread::start("tcp relay", [&] {
                if (tcp_relay_.accept(start + 3s)) connected_after = base::monotonic_now() - start;
            });
            EXPECT_EQ(connect(20s), "Relay");
        }
        return connected_after.load() < 300ms;
    }));
}

TEST_F(HostBehindRelay, GetsOnlyOneHandshakeIfItAnswersLate) {
    host_.round_trip = 450ms;
    host_.start();
    offer_.tcp_relay = true;
    offer_.host_addr = host_.params().direct_address;
    int hellos = 0;
    {
        const auto relay = base::Thread::start("tcp relay", [&] {
            serve_over_tcp([&](const Frame&) {
                ++hellos;
                return std::vector<Frame>();
            });
        });
        EXPECT_EQ(connect(20s), "Direct");
    }
    EXPECT_LE(hellos, 1) << "the only hello is the one that requests a cookie";
}

TEST_F(HostBehindRelay, IsSoonReachedThroughTheRelayIfTheDirectPathFails) {
    UdpHost narrow;
    narrow.round_trip = 450ms;
    narrow.host.network = [](const Frame& frame) {
        return frame.payload_type == PayloadType::HsChunk ? std::vector<Frame>() : std::vector{frame};
    };
    narrow.start();
    host_.start();
    offer_.tcp_relay = true;
    offer_.host_addr = narrow.params().direct_address;
    offer_.addr = *host_.params().direct_address;
    const auto relay = base::Thread::start("tcp relay", [&] {
        serve_over_tcp([](const Frame&) { return std::vector<Frame>(); });  // the host isn't connected
        (void)tcp_relay_.accept(base::monotonic_now() + 3s);
    });
    const Instant start = base::monotonic_now();
    EXPECT_EQ(connect(20s), "Relay");
    EXPECT_LT(base::monotonic_now() - start, 15s);
}

TEST_F(HostBehindRelay, IsLookedUpFirstAtTheRelayThatFoundItLast) {
    host_.start();
    offer_.host_addr = host_.params().direct_address;
    std::atomic<bool> silent = false;
    const testing::ScriptedRelay near([&](ByteView datagram, const auto&) {
        return silent ? std::vector<std::string>() : answer(datagram);
    });
    const testing::ScriptedRelay far([&](ByteView datagram, const auto&) {
        std::this_thread::sleep_for(5ms);
        return answer(datagram);
    });
    std::vector<protocol::PopEndpoint> relays = {near.entry(), far.entry()};
    relays[1].region = "HK";
    const auto found_by = [&] {
        const auto session = connect_blocking_with_controller_custody(params(20s, relays));
        return session ? (*session)->selected_pop()->endpoint.region : transport::message(session.error());
    };
    EXPECT_EQ(found_by(), "SG");
    silent = true;
    EXPECT_EQ(found_by(), "HK") << "HK is chosen after the relays were measured";
    EXPECT_TRUE(testing::takes_less_than(800ms, [&] { EXPECT_EQ(found_by(), "HK"); }))
        << "the silent relay is measured in the background";
}

TEST_F(HostBehindRelay, SwitchesPathSoonIfOnlySmallDatagramsArrive) {
    UdpHost narrow;
    narrow.host.network = [](const Frame& frame) {
        return frame.payload_type == PayloadType::HsHostAuth ? std::vector<Frame>() : std::vector{frame};
    };
    narrow.start();
    host_.start();
    offer_.host_addr = narrow.params().direct_address;
    offer_.addr = *host_.params().direct_address;
    const Instant start = base::monotonic_now();
    EXPECT_EQ(connect(20s), "Relay");
    EXPECT_LT(base::monotonic_now() - start, 15s);
}

/// A custody whose user refuses to sign.
struct RefusingCustody : transport::ConnectionSigner {
    std::expected<crypto::Signature, transport::ControllerKeyCustodyError> sign(ByteView) const override {
        return fail(transport::ControllerKeyCustodyError::AuthCanceled);
    }
    crypto::Ed25519PublicKey public_key() const override { return {}; }
};

TEST(Connect, KeyCustodySignsInsteadOfTheDeviceKey) {
    const testing::HomeWithKeyStore home;
    const auto key = generate_controller_key("account-1", "laptop").value();
    const auto custody = load_controller_key_for_session(key, SigningSessions::instance().ticket()).value();
    UdpHost host;
    host.host.trusted = {custody->public_key()};
    host.start();
    EXPECT_EQ(failure(host.params(), custody.get()), "");

    const RefusingCustody refusing;
    EXPECT_EQ(failure(host.params(), &refusing),
              "crypto: ClientHello signer: controller custody sign failed: AuthCanceled");
}

}  // namespace
}  // namespace quillomar::client
