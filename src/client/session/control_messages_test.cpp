#include "client/session/control_messages.h"

#include "client/testing/live_host.h"
#include "protocol/control/test_delay.h"

namespace quillomar::client {
namespace {

using namespace protocol;

struct Control : ::testing::Test {
    testing::LiveHost host;
    const OutboundArbiter outbound = host.outbound();
    std::shared_ptr<SessionState> state = std::make_shared<SessionState>(ConnectionPath::Direct, outbound);
    Instant now{1h};
    VideoRuntimeCounters counters{now};
    ControlMessages control{state, outbound, counters};

    void receive(PayloadType type, Bytes payload) {
        Frame frame;
        frame.payload_type = type;
        frame.payload = std::move(payload);
        control.on_frame(frame, now);
    }
    template <typename Member>
    auto inbound(Member SessionInboundState::* member) {
        return state->inbound.read([=](const SessionInboundState& inbound) { return inbound.*member; });
    }
};

TEST_F(Control, FirstKeepaliveEchoMeasuresTheRoundTrip) {
    const auto echo_after = [&](Duration delay) {
        EXPECT_TRUE(control.send_uplink_keepalive("periodic", now));
        const Bytes keepalive = host.receive(PayloadType::ControlPing).value().payload;
        EXPECT_EQ(text_of(keepalive), "quillomar-uplink-keepalive-v1");
        now += delay;
        receive(PayloadType::ControlPing, keepalive);
        EXPECT_EQ(inbound(&SessionInboundState::last_ping_payload), keepalive);
        now += 20ms;
        receive(PayloadType::ControlPing, keepalive);
        return counters.counts.round_trip;
    };
    EXPECT_EQ(echo_after(30ms), 30ms);
    EXPECT_EQ(echo_after(5001ms), 30ms) << "the echo is too old to be used";
}

TEST_F(Control, ReportsTheLossSinceTheLastProbe) {
    const auto reported_loss = [&](std::uint64_t requested, std::uint64_t received, std::uint64_t late = 0) {
        counters.counts.repair_requested_chunks += requested;
        counters.counts.packets_received += received;
        counters.counts.packets_accepted += received;
        counters.counts.packets_sent += received + requested - late;
        receive(PayloadType::ControlTestDelay, TestDelayBody{.probe_id = 5}.encode());
        return TestDelayBody::decode(host.receive(PayloadType::ControlTestDelay).value().payload)
            ->loss_permille;
    };
    EXPECT_EQ(reported_loss(10, 90), 100);
    EXPECT_EQ(reported_loss(0, 50), 0);
    EXPECT_EQ(reported_loss(50, 50), 500);
    EXPECT_EQ(reported_loss(50, 50, 50), 0) << "the host was busy";
}

TEST_F(Control, OnlyTheFirstHostVersionReplyIsUsed) {
    receive(PayloadType::ControlHostInfo, {1, 2});
    receive(PayloadType::ControlHostInfo, HostInfoBody{.version = {4, 1, 30}}.encode());
    const auto reply = inbound(&SessionInboundState::host_info);
    ASSERT_TRUE(reply);
    EXPECT_FALSE(reply->info) << "the first reply was unreadable";
}

TEST_F(Control, KeepsTheFirstCloseReason) {
    receive(PayloadType::ControlClose, {0, 7, 0, 9});
    receive(PayloadType::ControlClose, {0, 3});
    EXPECT_TRUE(inbound(&SessionInboundState::session_ended));
    EXPECT_EQ(inbound(&SessionInboundState::end_reason),
              LinkLossReason(link_loss::HostScreenUnavailable{CaptureUnavailableKind::Unspecified}));
}

}  // namespace
}  // namespace quillomar::client
