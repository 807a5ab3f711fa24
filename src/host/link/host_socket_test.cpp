#include "host/link/host_socket.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/testing/eventually.h"

namespace quillomar::host {
namespace {

using base::SocketAddress;
using protocol::Frame;
using protocol::PayloadType;

const SocketAddress kLoopback{base::IpAddress::v4(127, 0, 0, 1), 0};

Frame frame(std::uint64_t seq, std::size_t payload = 10) {
    Frame frame;
    frame.connection_id = 7;
    frame.seq = seq;
    frame.payload = Bytes(payload, 0xAB);
    return frame;
}

Bytes unknown_frame() {
    Bytes bytes = frame(1).encode().value();
    bytes[36] = 0x7F;  // the payload type
    return bytes;
}

std::string text(const HostTransportError& error) { return base::debug(error); }

struct Udp : ::testing::Test {
    HostSocket listener = HostSocket::bind(kLoopback).value();
    HostSocket peer = HostSocket::bind(kLoopback).value();

    void send(const Bytes& datagram) {
        ASSERT_TRUE(peer.udp_socket()->send_to(datagram, listener.local_addr()));
    }
};
using HostSocketOnUdp = Udp;

TEST_F(HostSocketOnUdp, SendsAndReceivesFrames) {
    ASSERT_TRUE(peer.send_frame(frame(1), listener.local_addr()));
    const ReceivedFrame received = listener.recv_frame().value();
    EXPECT_EQ(received.frame, frame(1));
    EXPECT_EQ(received.source, peer.local_addr());
    ASSERT_TRUE(listener.send_frame(frame(2), received.source));
    EXPECT_EQ(peer.recv_frame()->frame, frame(2));
    EXPECT_FALSE(listener.relay_backlog_bytes());
}

TEST_F(HostSocketOnUdp, SkipsUnknownFramesUpToALimit) {
    for (int i = 0; i < 255; ++i) send(unknown_frame());
    send(frame(9).encode().value());
    EXPECT_EQ(listener.recv_frame()->frame.seq, 9u);

    for (int i = 0; i < 256; ++i) send(unknown_frame());
    EXPECT_NE(text(listener.recv_frame().error()).find("too many unknown-payload frames from peer"),
              std::string::npos);
}

TEST_F(HostSocketOnUdp, FloodOfUnknownFramesDoesntBlockTheCaller) {
    std::jthread flood([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            send(unknown_frame());
            std::this_thread::sleep_for(1ms);
        }
    });
    const auto received = listener.recv_frame(base::monotonic_now() + 20ms);
    ASSERT_FALSE(received);
    EXPECT_TRUE(is_poll_timeout(received.error())) << text(received.error());
}

TEST_F(HostSocketOnUdp, ReportsInvalidFrames) {
    send(Bytes(40));
    EXPECT_EQ(text(listener.recv_frame().error()), "Transport(PacketTruncated { actual: 40 })");
    Bytes spoilt = frame(1).encode().value();
    spoilt[0] ^= 1;
    send(spoilt);
    EXPECT_TRUE(text(listener.recv_frame().error()).starts_with("Transport(Client(Protocol("));
    EXPECT_FALSE(peer.send_frame(frame(1, 1400), listener.local_addr())) << "too long for a datagram";
}

TEST(HostSocket, ReadsARoutedSessionFromItsInbox) {
    const HostSocket daemon = HostSocket::bind(kLoopback).value();
    auto inbox = std::make_shared<RouterInbox>();
    HostSocket session(daemon.udp_socket(), inbox);
    EXPECT_TRUE(is_poll_timeout(session.recv_frame(base::monotonic_now()).error()));
    EXPECT_FALSE(session.closed());

    inbox->send({frame(3), daemon.local_addr()});
    inbox->close();
    EXPECT_EQ(session.recv_frame()->frame.seq, 3u);
    EXPECT_FALSE(is_poll_timeout(session.recv_frame().error()));
    EXPECT_TRUE(session.closed());
}

TEST(HostSocket, SendsThroughTheOutboxOfARelayStream) {
    auto outbox = std::make_shared<TcpOutbox>();
    HostSocket session(kLoopback, TcpOutboxSender(outbox), std::make_shared<RouterInbox>());
    ASSERT_TRUE(session.send_frame(frame(1, 100), {}));
    EXPECT_EQ(session.relay_backlog_bytes(), Frame::kHeaderLen + 100);

    const Bytes packet = frame(2).encode().value();
    const std::vector<ByteView> packets(3, packet);
    EXPECT_EQ(session.sender().send_packets(packets, {}), 1u);
    EXPECT_EQ(std::get<Bytes>(outbox->next(base::monotonic_now())), frame(1, 100).encode());
    EXPECT_EQ(std::get<Bytes>(outbox->next(base::monotonic_now())), packet);

    outbox->close_and_clear();
    EXPECT_NE(text(session.send_frame(frame(3), {}).error()).find("tcp relay writer gone"),
              std::string::npos);
}

}  // namespace
}  // namespace quillomar::host
