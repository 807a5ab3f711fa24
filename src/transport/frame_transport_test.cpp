#include "transport/frame_transport.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>

#include <atomic>

#include "base/testing/eventually.h"
#include "base/testing/loopback.h"
#include "base/testing/refused_calls.h"
#include "base/thread.h"

namespace quillomar::transport {
namespace {

using base::SocketAddress;
using base::TcpListener;
using base::TcpStream;
using base::UdpSocket;
using protocol::Frame;

Frame ping(std::uint64_t seq) {
    Frame frame;
    frame.seq = seq;
    frame.payload = {1, 2, 3};
    return frame;
}

/// Returns a frame with an unassigned payload type.
Bytes unknown_frame() {
    Bytes bytes = ping(1).encode().value();
    bytes[36] = 0x77;
    return bytes;
}

std::string drained(FrameTransport& transport, Duration timeout = testing::kTimeout) {
    auto received = transport.recv_frame_for_handshake_drain(base::monotonic_now() + timeout);
    if (!received) return message(received.error());
    if (std::holds_alternative<Frame>(*received)) return "frame";
    return base::debug(*received);
}

struct UdpTransport : ::testing::Test {
    std::shared_ptr<UdpSocket> own = std::make_shared<UdpSocket>(testing::loopback_socket());
    UdpSocket peer = testing::loopback_socket();
    UdpSocket unknown_peer = testing::loopback_socket();
    UdpFrameTransport transport{own, peer.local_address().value()};
    Frame received;

    void send(const UdpSocket& from, ByteView datagram) {
        ASSERT_TRUE(from.send_to(datagram, own->local_address().value()));
    }
};

TEST_F(UdpTransport, CarriesFramesBothWays) {
    ASSERT_TRUE(transport.clone_sender()->send_frame(ping(5)));
    Bytes buffer(1500);
    auto arrived = peer.receive_from(buffer).value();
    EXPECT_EQ(Frame::decode(ByteView(buffer).first(arrived.size)).value(), ping(5));

    send(peer, ping(6).encode().value());
    EXPECT_TRUE(transport.recv_frame_with_timeout(received, testing::kTimeout).value());
    EXPECT_EQ(received, ping(6));
    EXPECT_FALSE(transport.recv_frame_with_timeout(received, 5ms).value());

    Frame too_long = ping(7);
    too_long.payload.resize(1400);
    EXPECT_EQ(message(transport.send_frame(too_long).error()), "protocol: frame encode failed");
}

TEST_F(UdpTransport, SessionContinuesIfTheNetworkOrFirewallRefusesAFrame) {
    const auto session = transport.clone_sender();
    for (const int error : {ENETUNREACH, EPERM}) {
        testing::with_refused_calls({{SYS_sendto, error}}, [&] {
            EXPECT_TRUE(session->send_frame(ping(1)));
            EXPECT_FALSE(transport.send_frame(ping(1))) << "a handshake fails immediately";
        });
    }
}

TEST_F(UdpTransport, SkipsNoiseAndFramesOfUnknownSenders) {
    for (int i = 0; i < 85; ++i) {
        send(unknown_peer, ping(1).encode().value());
        send(peer, unknown_frame());
        send(peer, bytes_of("noise under the peer's address"));
    }
    send(peer, ping(2).encode().value());
    EXPECT_TRUE(transport.recv_frame_with_timeout(received, testing::kTimeout).value());
    EXPECT_EQ(received.seq, 2u);
}

TEST_F(UdpTransport, ReturnsBufferedFramesWithoutSocketReadiness) {
    ASSERT_TRUE(own->set_receive_buffer(1 << 20));
    send(peer, ping(1).encode().value());
    for (int i = 0; i < 256; ++i) send(unknown_peer, bytes_of("noise"));
    send(peer, ping(2).encode().value());
    EXPECT_TRUE(transport.recv_frame_with_timeout(received, testing::kTimeout).value());
    EXPECT_TRUE(transport.recv_frame_with_timeout(received, testing::kTimeout).value());
    EXPECT_EQ(received.seq, 2u);
}

TEST_F(UdpTransport, IsntBlockedByAFlood) {
    std::atomic<bool> over = false;
    auto flood = base::Thread::start("flood", [&] {
        while (!over) send(unknown_peer, ping(1).encode().value());
    });
    Instant start = base::monotonic_now();
    EXPECT_FALSE(transport.recv_frame_with_timeout(received, 60s).value());
    EXPECT_LT(base::monotonic_now() - start, 30s);
    over = true;
}

TEST_F(UdpTransport, ReportsUnusableDatagramsToTheHandshake) {
    send(unknown_peer, ping(1).encode().value());
    send(peer, bytes_of("noise"));
    send(peer, unknown_frame());
    send(peer, ping(1).encode().value());
    EXPECT_EQ(drained(transport), "Stray");
    EXPECT_EQ(drained(transport), "Stray");
    EXPECT_EQ(drained(transport), "UnknownType(30467)");
    EXPECT_EQ(drained(transport), "frame");
    EXPECT_EQ(drained(transport, 5ms), "io: UDP receive timed out");
}

struct TcpTransport : ::testing::Test {
    TcpListener listener = TcpListener::bind(testing::kLoopback).value();
    std::shared_ptr<TcpStream> own =
        std::make_shared<TcpStream>(TcpStream::connect(listener.local_address().value()).value());
    TcpStream peer = listener.accept().value().stream;
    TcpFrameTransport transport{own};
    Frame received;

    static Bytes behind_length(ByteView bytes) {
        Bytes record;
        base::ByteWriter(record).u32(static_cast<std::uint32_t>(bytes.size())).bytes(bytes);
        return record;
    }
    std::string receive(Duration timeout = testing::kTimeout) {
        auto outcome = transport.recv_frame_with_timeout(received, timeout);
        if (!outcome) return message(outcome.error());
        return *outcome ? "frame" : "nothing";
    }
};

TEST_F(TcpTransport, CarriesFramesBothWays) {
    ASSERT_TRUE(transport.send_frame(ping(5)));
    ASSERT_TRUE(transport.clone_sender()->send_frame(ping(6)));
    Bytes stream(2 * behind_length(ping(5).encode().value()).size());
    ASSERT_TRUE(peer.read_exact(stream));
    Bytes expected = behind_length(ping(5).encode().value());
    Bytes second = behind_length(ping(6).encode().value());
    expected.insert(expected.end(), second.begin(), second.end());
    EXPECT_EQ(stream, expected);

    ASSERT_TRUE(peer.write_all(expected));
    EXPECT_EQ(receive(), "frame");
    EXPECT_EQ(received, ping(5));
    EXPECT_EQ(drained(transport), "frame");
    EXPECT_EQ(receive(1ms), "nothing");
}

TEST_F(TcpTransport, CompletesAFrameThatArrivesInPieces) {
    Frame longest = ping(9);
    longest.payload.resize(Frame::kMaxLen - Frame::kHeaderLen, 4);
    const Bytes record = behind_length(longest.encode().value());
    std::size_t sent = 0;
    for (std::size_t end : {2u, 4u, 700u}) {
        ASSERT_TRUE(peer.write_all(ByteView(record).subspan(sent, end - sent)));
        EXPECT_EQ(receive(5ms), "nothing");
        sent = end;
    }
    ASSERT_TRUE(peer.write_all(ByteView(record).subspan(sent)));
    EXPECT_EQ(receive(), "frame");
    EXPECT_EQ(received, longest);
}

TEST_F(TcpTransport, SkipsUnknownTypesWithinLimits) {
    for (int i = 0; i < 255; ++i) ASSERT_TRUE(peer.write_all(behind_length(unknown_frame())));
    ASSERT_TRUE(peer.write_all(behind_length(ping(1).encode().value())));
    EXPECT_EQ(receive(), "frame");
    ASSERT_TRUE(peer.write_all(behind_length(unknown_frame())));
    EXPECT_EQ(drained(transport), "UnknownType(30467)");
    for (int i = 0; i < 256; ++i) ASSERT_TRUE(peer.write_all(behind_length(unknown_frame())));
    EXPECT_EQ(receive(), "protocol: too many unknown-payload frames from peer");
}

TEST_F(TcpTransport, RejectsInvalidStreams) {
    ASSERT_TRUE(peer.write_all(behind_length({})));
    EXPECT_EQ(receive(), "protocol: frame decode failed");
    ASSERT_TRUE(peer.write_all(behind_length(bytes_of("noise"))));
    EXPECT_EQ(drained(transport), "protocol: frame decode failed");
    ASSERT_TRUE(peer.write_all(behind_length(Bytes(1401))));
    EXPECT_EQ(receive(), "protocol: tcp frame too large");
    EXPECT_EQ(receive(), "protocol: tcp frame too large");
}

TEST_F(TcpTransport, DistinguishesAnEndBetweenFramesFromATruncatedFrame) {
    peer.shut_down_writing();
    EXPECT_EQ(receive(), "io: tcp stream closed");
    auto again = std::make_shared<TcpStream>(TcpStream::connect(listener.local_address().value()).value());
    TcpFrameTransport cut(again);
    TcpStream other = listener.accept().value().stream;
    ASSERT_TRUE(other.write_all(Bytes{0, 0}));
    other.shut_down_writing();
    EXPECT_EQ(drained(cut), "io: tcp stream closed mid-frame");
}

}  // namespace
}  // namespace quillomar::transport
