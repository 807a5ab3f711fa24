/*
 * Tests the session reports without sockets or real waiting: frames are routed directly into a
 * relay table, the clock is the variable now_, and a recording reporter keeps what would be sent.
 * connect() sets up one confirmed session, from which the tests check the opening, the closing and
 * the heartbeats.
 */
#include "pop/server/session_reports.h"

#include <gtest/gtest.h>

#include "pop/testing/fake_host.h"
#include "pop/testing/relay_state.h"
#include "protocol/handshake/handshake_records.h"

namespace quillomar::pop {
namespace {

struct Recorder : Reporter {
    bool enabled() const override { return true; }
    void send(Report&& report) override { reports.push_back(std::move(report)); }

    std::vector<Report> reports;
};

class SessionReportsTest : public ::testing::Test {
 protected:
    // Routes the encoded frame as if it had arrived from source, so the table counts whole frames,
    // not just payloads.
    void send(const base::SocketAddress& source, protocol::PayloadType type, Bytes payload) {
        protocol::Frame frame;
        frame.connection_id = host_.connection_id;
        frame.payload_type = type;
        frame.payload = std::move(payload);
        const Bytes datagram = frame.encode().value();
        relay_.table.change([&](RelayTable& relay) {
            relay.route(RelayedFrame::read(datagram).value(), source, false, now_);
        });
    }
    // The order matters: the binding must exist when the event is reported, the host must be
    // entered before the client's hello, and the host's answer must repeat the hello's nonce.
    void connect() {
        relay_.bindings.bind(host_.connection_id, host_.key, TrustedControllers{});
        relay_.table.change([&](RelayTable& relay) { relay.enter_host(host_.connection_id, kHost, now_); });
        const protocol::CandidateNonce nonce{1};
        send(kClient, protocol::PayloadType::HsClientHello,
             protocol::build_client_hello_v3(nonce, {}, {}, {}).value());
        Bytes answer = to_bytes(bytes_of("ZQ-HH-v2"));
        answer.insert(answer.end(), nonce.begin(), nonce.end());
        send(kHost, protocol::PayloadType::HsHostHello, answer);  // 98 bytes in total
    }

    const base::SocketAddress kHost = *base::SocketAddress::parse("192.0.2.1:1");
    const base::SocketAddress kClient = *base::SocketAddress::parse("[2001:db8::1]:2");
    const testing::FakeHost host_{1};
    Instant now_ = Instant() + 1h;

    testing::RelayState<Federation, Recorder> relay_;
    TcpCounters tcp_counters_;
    TrafficCounters traffic_;
    // Declared last, because it is built from references to the members above.
    SessionReports reports_{relay_.context, tcp_counters_, traffic_, now_};
};

TEST_F(SessionReportsTest, SessionIsReportedFromItsFirstToItsLastByte) {
    connect();
    reports_.report(now_);
    ASSERT_EQ(relay_.reporter.reports.size(), 1u);
    // A copy, because the vector may move its elements when the next report is added.
    const ReportedSession opened = std::get<SessionOpened>(relay_.reporter.reports[0]).session;
    EXPECT_EQ(opened.host_id, host_.id);
    EXPECT_EQ(opened.client_addr, kClient);
    EXPECT_EQ(opened.host_addr, kHost);

    send(kClient, protocol::PayloadType::InputEvent, Bytes(42));
    relay_.table.change([](RelayTable& relay) { relay.close_all(); });
    reports_.report(now_);
    ASSERT_EQ(relay_.reporter.reports.size(), 2u);
    const auto& closed = std::get<SessionClosed>(relay_.reporter.reports[1]);
    EXPECT_EQ(closed.session.key, opened.key);
    EXPECT_EQ(closed.reason, "pop_shutdown");
    EXPECT_EQ(closed.bytes_host_to_client, 98u);
    // The 42 bytes of input plus 58 bytes of framing. The hello that began the session isn't
    // included.
    EXPECT_EQ(closed.bytes_client_to_host, 100u);
}

TEST_F(SessionReportsTest, HeartbeatReportsEventsSinceTheLastOne) {
    connect();
    tcp_counters_.active_pairs = 2;
    traffic_.bytes_in = 3000;
    traffic_.datagrams_in = 60;
    now_ += 29s;
    reports_.report(now_);
    // After 29 s there is only the session's opening; the heartbeat follows at 30 s.
    EXPECT_EQ(relay_.reporter.reports.size(), 1u);
    now_ += 1s;
    reports_.report(now_);
    ASSERT_EQ(relay_.reporter.reports.size(), 2u);
    const auto& heartbeat = std::get<Heartbeat>(relay_.reporter.reports[1]);
    EXPECT_EQ(heartbeat.uptime_s, 30u);
    // One UDP session and two TCP pairs.
    EXPECT_EQ(heartbeat.active_pairs, 3u);
    // 3000 bytes * 8 / 30 s = 800, and below 60 datagrams / 30 s = 2.
    EXPECT_EQ(heartbeat.bps_in, 800u);
    EXPECT_EQ(heartbeat.udp_pps, 2u);
    traffic_.bytes_in = 3060;
    now_ += 60s;
    reports_.report(now_);
    // Only the growth counts: (3060 - 3000) * 8 / 60 s = 8, while the total stays 3060.
    EXPECT_EQ(std::get<Heartbeat>(relay_.reporter.reports[2]).bps_in, 8u);
    EXPECT_EQ(std::get<Heartbeat>(relay_.reporter.reports[2]).bytes_in_total, 3060u);
}

}  // namespace
}  // namespace quillomar::pop
