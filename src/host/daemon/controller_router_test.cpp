#include "host/daemon/controller_router.h"

#include <gmock/gmock.h>

#include "host/daemon/testing/client_hello.h"

namespace quillomar::host {
namespace {

using protocol::Frame;
using protocol::PayloadType;
using testing::KeyHolder;

constexpr std::uint64_t kConnection = 0x0123456789abcdef;

base::SocketAddress address(int host, std::uint16_t port = 5000) {
    return {base::IpAddress::v4(192, 0, 2, static_cast<std::uint8_t>(host)), port};
}

const base::SocketAddress kRelay = address(200);

/// Returns the outcome's name and reason.
std::string text(const IntakeOutcome& outcome) {
    struct Text {
        std::string operator()(const intake::Route& route) const {
            return (route.reconnect ? "reconnect " : "route ") + route.worker.text();
        }
        std::string operator()(const intake::Drop& drop) const { return "drop: " + std::string(drop.reason); }
        std::string operator()(const intake::Retry&) const { return "retry"; }
        std::string operator()(const intake::Refuse& refuse) const {
            return (refuse.notice ? "refuse: " : "refuse in silence: ") + std::string(refuse.reason);
        }
        std::string operator()(const intake::Spawn& spawn) const {
            return spawn.replaced ? "spawn instead of " + spawn.replaced->text() : "spawn";
        }
    };
    return std::visit(Text(), outcome);
}

class ControllerRouterTest : public ::testing::Test {
 protected:
    const KeyHolder owner{1}, friend_{2}, unknown_peer{3};
    Instant now = base::monotonic_now();
    std::shared_ptr<HostAdmission> admission = std::make_shared<HostAdmission>();
    std::shared_ptr<ClientHelloGate> gate = std::make_shared<ClientHelloGate>(now);
    std::vector<AdmissionTicket> tickets;
    std::unique_ptr<ControllerRouter> router = with(admission);
    std::uint8_t last_nonce = 0;

    std::unique_ptr<ControllerRouter> with(std::shared_ptr<HostAdmission> host) {
        const auto trust = [this] {
            return HostTrust{.controllers = {{owner.key, std::nullopt},
                                             {friend_.key, std::vector<std::string>{"a-host"}},
                                             {unknown_peer.key, std::vector<std::string>{"b-host"}}},
                             .auth = {},
                             .enrollment_refusal = std::nullopt};
        };
        return std::make_unique<ControllerRouter>("a-host", kConnection, std::move(host), gate, trust,
                                                  std::vector{kRelay});
    }

    /// Creates a hello with a valid cookie for `source`.
    Frame hello(const KeyHolder& controller, const base::SocketAddress& source) {
        const auto nonce = ++last_nonce;
        const auto first = router->route_frame(client_hello(kConnection, controller, nonce, {}), source, now);
        const auto* retry = std::get_if<intake::Retry>(&first);
        EXPECT_TRUE(retry) << text(first);
        return client_hello(kConnection, controller, nonce,
                            protocol::parse_hello_retry_cookie(retry->payload).value().cookie);
    }
    std::string take(const Frame& frame, const base::SocketAddress& source) {
        const auto outcome = router->route_frame(frame, source, now);
        if (const auto* spawn = std::get_if<intake::Spawn>(&outcome)) {
            router->register_session(source, *spawn, now);
        }
        return text(outcome);
    }
    std::string knock(const KeyHolder& controller, const base::SocketAddress& source) {
        return take(hello(controller, source), source);
    }
    std::string send(const base::SocketAddress& source, std::uint64_t connection = kConnection) {
        Frame frame;
        frame.connection_id = connection;
        frame.payload_type = PayloadType::InputEvent;
        return take(frame, source);
    }
    /// Admits the controller and starts streaming to it.
    AdmissionId stream(const base::SocketAddress& worker, const AdmissionIdentity& controller) {
        tickets.push_back(HostAdmission::begin(admission, now, controller).value());
        EXPECT_TRUE(admission->commit_admission(tickets.back()));
        const AdmissionId id = tickets.back().id();
        router->handle_worker_event(worker_event::Streaming{id, worker, kConnection, controller}, now);
        return id;
    }
};

constexpr auto kStray = "drop: stray frame from an unknown source";
constexpr auto kBusy = "refuse: host busy: another controller holds this host (N-05)";
constexpr auto kFull = "drop: controller worker cap reached";

TEST_F(ControllerRouterTest, StartsASessionOnceTheControllersAddressIsVerified) {
    const Frame first = hello(unknown_peer, address(1));
    EXPECT_EQ(take(first, address(1)), "spawn");
    EXPECT_EQ(send(address(1), 77), "route 192.0.2.1:5000") << "regardless of the connection id";
    EXPECT_EQ(take(first, address(2)), "drop: duplicate ClientHello while a handshake is in progress");
    EXPECT_EQ(send(address(2)), kStray);

    router->forget_session(address(1), now);
    EXPECT_EQ(send(address(1)), kStray);
    EXPECT_EQ(take(first, address(1)), "drop: replayed ClientHello (nonce already used)");
}

TEST_F(ControllerRouterTest, DropsHellosThatAreNotForThisHost) {
    Frame foreign = client_hello(kConnection, owner, 1, {});
    foreign.connection_id = 77;
    EXPECT_EQ(take(foreign, address(1)), "drop: ClientHello for a foreign connection id");
    Frame broken = client_hello(kConnection, owner, 1, {});
    broken.payload.pop_back();
    EXPECT_EQ(take(broken, address(1)), "drop: ClientHello unparseable");
}

TEST_F(ControllerRouterTest, RefusesOthersWhileAControllerHoldsTheHost) {
    ASSERT_EQ(knock(owner, address(1)), "spawn");
    const auto ticket = HostAdmission::begin(admission, now, AdmissionIdentity::controller(owner.key));
    EXPECT_EQ(knock(friend_, address(2)), kBusy);
    EXPECT_EQ(knock(unknown_peer, address(3)), kBusy);
    EXPECT_EQ(knock(owner, address(4)), "spawn") << "the same controller, before its session streams";

    const Frame refused = hello(friend_, address(2));
    EXPECT_EQ(take(refused, address(2)), kBusy);
    EXPECT_EQ(take(refused, address(2)), "drop: replayed ClientHello (nonce already used)");
}

TEST_F(ControllerRouterTest, AdmitsATrustedControllerIfTheCurrentOneIsSilent) {
    ASSERT_EQ(knock(owner, address(1)), "spawn");
    stream(address(1), AdmissionIdentity::controller(owner.key));
    admission->record_activity(tickets.back(), now);
    EXPECT_EQ(knock(friend_, address(2)), kBusy);
    now += 5s;
    EXPECT_EQ(knock(unknown_peer, address(3)), kBusy);
    EXPECT_EQ(knock(friend_, address(2)), "spawn");
}

TEST_F(ControllerRouterTest, AdmitsOthersWhileAPasswordIsPending) {
    ASSERT_EQ(knock(unknown_peer, address(1)), "spawn");
    const auto ticket = HostAdmission::begin(admission, now, AdmissionIdentity::password());
    EXPECT_EQ(knock(unknown_peer, address(2)), "spawn");
    EXPECT_EQ(knock(owner, address(2, 5001)), "spawn");
    ASSERT_TRUE(admission->commit_admission(*ticket));
    EXPECT_EQ(knock(friend_, address(3)), kBusy);
}

TEST_F(ControllerRouterTest, FollowsAControllerToAnotherAddress) {
    ASSERT_EQ(knock(owner, address(1)), "spawn");
    const AdmissionId admitted = stream(address(1), AdmissionIdentity::controller(owner.key));

    const Frame again = hello(owner, address(2));
    EXPECT_EQ(take(again, address(2)), "reconnect 192.0.2.1:5000");
    const auto nonce = protocol::parse_client_hello_v3(again.payload)->candidate_nonce;
    EXPECT_TRUE(gate->record_hello_nonce(nonce, now))
        << "the session records the nonce when it accepts the hello";
    EXPECT_EQ(take(again, address(2)), "reconnect 192.0.2.1:5000") << "repeated after a lost reply";
    EXPECT_EQ(send(address(2)), "route 192.0.2.1:5000");
    EXPECT_EQ(send(address(2), 77), kStray);
    EXPECT_EQ(knock(friend_, address(2)),
              "refuse in silence: host busy: another controller holds this host (N-05)");

    now += 15s;
    EXPECT_EQ(send(address(2)), "route 192.0.2.1:5000");
    now += 1ns;
    EXPECT_EQ(send(address(2)), kStray) << "the session never confirmed it";

    const auto confirm = [&](AdmissionId id, const base::SocketAddress& source) {
        router->handle_worker_event(worker_event::PathConfirmed{id, address(1), source, kConnection}, now);
    };
    confirm(admitted + 1, address(3));
    EXPECT_EQ(send(address(3)), kStray) << "reported by a session that lost the host";
    confirm(admitted, address(3));
    now += 1h;
    EXPECT_EQ(send(address(3)), "route 192.0.2.1:5000");
    confirm(admitted, address(4));
    EXPECT_EQ(send(address(3)), kStray);
    EXPECT_EQ(send(address(4)), "route 192.0.2.1:5000");
    router->forget_session(address(1), now);
    EXPECT_EQ(send(address(4)), kStray);
}

TEST_F(ControllerRouterTest, LimitsPendingReconnectAddressesToSixteen) {
    ASSERT_EQ(knock(owner, address(1)), "spawn");
    stream(address(1), AdmissionIdentity::controller(owner.key));
    for (int i = 0; i < 16; ++i) ASSERT_EQ(knock(owner, address(10 + i)), "reconnect 192.0.2.1:5000");
    EXPECT_EQ(knock(owner, address(99)), "drop: pending reconnect alias cap reached");
    EXPECT_EQ(knock(owner, address(10)), "reconnect 192.0.2.1:5000");
}

TEST_F(ControllerRouterTest, PasswordSessionCantBeReconnected) {
    ASSERT_EQ(knock(unknown_peer, address(1)), "spawn");
    stream(address(1), AdmissionIdentity::password());
    EXPECT_EQ(knock(unknown_peer, address(2)), kBusy);
}

TEST_F(ControllerRouterTest, ReconnectsOnlyTheNewestSessionOfAController) {
    ASSERT_EQ(knock(owner, address(1)), "spawn");
    ASSERT_EQ(knock(owner, address(2)), "spawn");
    const AdmissionId first = stream(address(1), AdmissionIdentity::controller(owner.key));
    stream(address(2), AdmissionIdentity::controller(owner.key));
    EXPECT_EQ(knock(owner, address(3)), "reconnect 192.0.2.2:5000");

    router->forget_session(address(2), now);
    router->handle_worker_event(
        worker_event::Streaming{first, address(1), kConnection, AdmissionIdentity::controller(owner.key)},
        now);
    EXPECT_EQ(knock(owner, address(3)), "spawn") << "the admission of the first session has ended";
}

TEST_F(ControllerRouterTest, ControllerCanConnectAgainWhileItsSessionEnds) {
    ASSERT_EQ(knock(owner, address(1)), "spawn");
    stream(address(1), AdmissionIdentity::controller(owner.key));
    ASSERT_EQ(knock(owner, address(2)), "reconnect 192.0.2.1:5000");
    tickets.clear();
    router->handle_worker_event(worker_event::Ending{address(1)}, now);
    EXPECT_EQ(send(address(2)), kStray);
    EXPECT_EQ(knock(owner, address(2)), "spawn");
    EXPECT_EQ(knock(unknown_peer, address(1, 5001)), "spawn") << "it may have a password";
}

TEST_F(ControllerRouterTest, ReservesWorkersForTrustedControllers) {
    for (int i = 1; i <= 6; ++i) ASSERT_EQ(knock(unknown_peer, address(i)), "spawn");
    EXPECT_EQ(knock(unknown_peer, address(7)), kFull);
    EXPECT_EQ(knock(owner, address(1, 5001)), "spawn");
    EXPECT_EQ(knock(owner, address(1, 5002)), "spawn");
    EXPECT_EQ(knock(owner, address(1, 5003)), "refuse: controller worker cap reached");
}

TEST_F(ControllerRouterTest, UnknownControllersCantKeepOthersOut) {
    for (int i = 1; i <= 6; ++i, now += 100ms) ASSERT_EQ(knock(unknown_peer, address(i)), "spawn");
    const Frame guest = hello(unknown_peer, address(7));
    EXPECT_EQ(take(guest, address(7)), kFull);
    now += 1400ms;
    EXPECT_EQ(take(guest, address(7)), "spawn instead of 192.0.2.1:5000")
        << "repeated until there is a place";
    EXPECT_EQ(knock(unknown_peer, address(8)), kFull) << "the others have more time";

    router->forget_session(address(1), now);
    now += 5s;
    EXPECT_EQ(knock(unknown_peer, address(1)), kFull) << "it has just failed";
    EXPECT_EQ(knock(unknown_peer, address(8)), "spawn instead of 192.0.2.2:5000");
    for (int i = 2; i <= 3; ++i) router->forget_session(address(i), now);
    EXPECT_EQ(knock(unknown_peer, address(1)), kFull) << "a place remains free for others";
    EXPECT_EQ(knock(unknown_peer, address(9)), "spawn");
}

TEST_F(ControllerRouterTest, AFailureDoesntAffectOtherControllersOfTheSameRelay) {
    for (const auto& source : {kRelay, address(1)}) {
        ASSERT_EQ(knock(unknown_peer, source), "spawn");
        router->forget_session(source, now);
    }
    for (int i = 2; i <= 5; ++i) ASSERT_EQ(knock(unknown_peer, address(i)), "spawn");
    EXPECT_EQ(knock(unknown_peer, address(1)), kFull);
    EXPECT_EQ(knock(unknown_peer, kRelay), "spawn");
}

TEST_F(ControllerRouterTest, UnknownControllersCantRenewTheirPlacesWhileOthersNeedThem) {
    for (int i = 1; i <= 6; ++i) ASSERT_EQ(knock(unknown_peer, address(i)), "spawn");
    now += 2s;
    for (int i = 1; i <= 6; ++i)
        EXPECT_EQ(knock(unknown_peer, address(i, 5001)), "drop: source-ip pending worker cap reached");
    EXPECT_THAT(knock(unknown_peer, address(7)), ::testing::StartsWith("spawn instead of "));
}

TEST_F(ControllerRouterTest, AdmitsOneUnknownControllerPerAddress) {
    constexpr auto kSecond = "drop: source-ip pending worker cap reached";
    ASSERT_EQ(knock(unknown_peer, address(1)), "spawn");
    EXPECT_EQ(knock(unknown_peer, address(1, 5001)), kSecond);
    now += 2s;
    EXPECT_EQ(knock(unknown_peer, address(1, 5001)), "spawn instead of 192.0.2.1:5000");
    EXPECT_EQ(knock(unknown_peer, address(1, 5002)), kSecond);
}

TEST_F(ControllerRouterTest, LimitsUnknownSourcesToSixteenRoutesPerSecond) {
    ASSERT_EQ(knock(unknown_peer, address(1)), "spawn");
    for (std::uint16_t port = 1; port < 16; ++port) {
        ASSERT_EQ(knock(unknown_peer, address(1, port)), "drop: source-ip pending worker cap reached");
    }
    EXPECT_EQ(knock(unknown_peer, address(1, 99)), "drop: cid/source-ip route budget exhausted");
    EXPECT_EQ(knock(owner, address(1, 99)), "spawn");
    now += 1s;
    EXPECT_EQ(knock(unknown_peer, address(1, 98)), "drop: source-ip pending worker cap reached");
}

TEST_F(ControllerRouterTest, RefusesAllControllersInDiagnosticMode) {
    router = with(std::make_shared<HostAdmission>(true));
    EXPECT_EQ(
        knock(owner, address(1)),
        "refuse: diagnostic mode (QUILLOMAR_HOST_V4_REGISTRATION off): this host refuses every session");
}

}  // namespace
}  // namespace quillomar::host
