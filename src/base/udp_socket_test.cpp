#include "base/udp_socket.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include "base/testing/eventually.h"
#include "base/testing/loopback.h"

namespace quillomar::base {
namespace {

TEST(UdpSocket, ReportsTheSourceOfEachDatagram) {
    for (std::string_view address : {"127.0.0.1:0", "[::1]:0"}) {
        const SocketAddress local = *SocketAddress::parse(address);
        UdpSocket sender = UdpSocket::bind(local).value(), receiver = UdpSocket::bind(local).value();
        ASSERT_TRUE(sender.send_to(bytes_of("hello"), *receiver.local_address()));
        Bytes buffer(4);
        auto received = receiver.receive_from(buffer);
        ASSERT_TRUE(received) << debug(received.error());
        EXPECT_EQ(received->source, sender.local_address());
        EXPECT_EQ(text_of(ByteView(buffer).first(received->size)), "hell");
    }
}

TEST(UdpSocket, AnIpv6SocketAlsoReachesIpv4Addresses) {
    const UdpSocket both = UdpSocket::bind(*SocketAddress::parse("[::]:0")).value(),
                    peer = testing::loopback_socket();
    const SocketAddress address{IpAddress::v4(127, 0, 0, 1), both.local_address()->port};
    Bytes buffer(16);
    ASSERT_TRUE(both.send_to(bytes_of("one"), *peer.local_address()));
    EXPECT_EQ(peer.receive_from(buffer)->source, address);
    const std::vector<ByteView> datagrams = {bytes_of("two"), bytes_of("three")};
    ASSERT_TRUE(both.send_all_to(datagrams, *peer.local_address()));
    EXPECT_EQ(peer.receive_from(buffer)->source, address);
    ASSERT_TRUE(peer.send_to(bytes_of("four"), address));
    EXPECT_EQ(both.receive_from(buffer)->source, peer.local_address());
}

TEST(UdpSocket, ReceiveTimesOutAtTheDeadline) {
    UdpSocket socket = testing::loopback_socket();
    Bytes buffer(16);
    EXPECT_EQ(socket.try_receive_from(buffer).error().kind(), IoErrorKind::WouldBlock);
    const Instant start = monotonic_now();
    EXPECT_EQ(socket.receive_from(buffer, start + 30ms).error(),
              IoError::custom(IoErrorKind::TimedOut, "UDP receive timed out"));
    EXPECT_GE(monotonic_now() - start, 30ms);
}

TEST(UdpSocket, SendsAndReceivesInBatches) {
    UdpSocket sender = testing::loopback_socket(), receiver = testing::loopback_socket();
    Bytes payload(100, 7);
    std::vector<ByteView> datagrams;
    for (std::size_t size = 1; size <= 70; ++size) datagrams.push_back(ByteView(payload).first(size));
    ASSERT_TRUE(sender.send_all_to(datagrams, *receiver.local_address()));

    DatagramBatch batch(32, 50);
    std::size_t expected = 1;
    while (receiver.try_receive(batch) && batch.size() > 0) {
        for (std::size_t i = 0; i < batch.size(); ++i, ++expected) {
            EXPECT_EQ(batch.bytes(i).size(), std::min<std::size_t>(expected, 50));
            EXPECT_EQ(batch.source(i), sender.local_address());
        }
    }
    EXPECT_EQ(expected, 71u);
}

TEST(UdpSocket, BatchSkipsUnreachableTargets) {
    UdpSocket sender = testing::loopback_socket(), first = testing::loopback_socket(),
              second = testing::loopback_socket();
    const SocketAddress unreachable{IpAddress::v4(127, 0, 0, 1), 0};
    OutgoingBatch batch(4);
    batch.add(bytes_of("one"), *first.local_address());
    batch.add(bytes_of("lost"), unreachable);
    batch.add(bytes_of("two"), *second.local_address());
    std::vector<SocketAddress> failed;
    sender.send(batch, [&](const SocketAddress& target, const IoError&) { failed.push_back(target); });
    EXPECT_EQ(failed, std::vector{unreachable});
    EXPECT_EQ(batch.size(), 0u);

    Bytes buffer(16);
    EXPECT_EQ(first.receive_from(buffer)->size, 3u);
    EXPECT_EQ(second.receive_from(buffer)->size, 3u);
}

TEST(UdpSocket, BatchPreservesDatagramBoundaries) {
    UdpSocket sender = testing::loopback_socket(), receiver = testing::loopback_socket(),
              other = testing::loopback_socket();
    Bytes payload(1400, 7);
    const std::size_t sizes[] = {1400, 1400, 1400, 3, 1400, 1, 1400, 1400};
    OutgoingBatch batch(64);
    for (int round = 0; round < 2; ++round) {
        for (const std::size_t size : sizes)
            batch.add(ByteView(payload).first(size), *receiver.local_address());
        batch.add(payload, *other.local_address());
        for (int i = 0; i < 50; ++i) batch.add(payload, *receiver.local_address());
        sender.send(batch,
                    [](const SocketAddress&, const IoError& error) { ADD_FAILURE() << error.message(); });
        Bytes buffer(2000);
        for (const std::size_t size : sizes) EXPECT_EQ(receiver.receive_from(buffer)->size, size);
        for (int i = 0; i < 50; ++i) EXPECT_EQ(receiver.receive_from(buffer)->size, 1400u);
        EXPECT_EQ(other.receive_from(buffer)->size, 1400u);
    }
}

/// Simulates a network path with a smaller MTU, for example through a VPN.
TEST(UdpSocket, SendsDatagramsSinglyIfSegmentationFails) {
    const UdpSocket sender = testing::loopback_socket(), receiver = testing::loopback_socket();
    const int on = 1;  // the system can't segment datagrams without a checksum
    ASSERT_EQ(setsockopt(sender.fd(), SOL_SOCKET, SO_NO_CHECK, &on, sizeof on), 0);
    const Bytes payload(1400, 7);
    const std::vector<ByteView> datagrams(5, payload);
    ASSERT_TRUE(sender.send_all_to(datagrams, *receiver.local_address()));
    OutgoingBatch batch(datagrams.size());
    for (const ByteView datagram : datagrams) batch.add(datagram, *receiver.local_address());
    sender.send(batch, [](const SocketAddress&, const IoError& error) { ADD_FAILURE() << error.message(); });
    Bytes buffer(2000);
    for (std::size_t i = 0; i < 2 * datagrams.size(); ++i)
        ASSERT_EQ(receiver.receive_from(buffer, monotonic_now() + testing::kTimeout)->size, payload.size());
}

TEST(UdpSocket, BatchKeepsTheOrderForEachTarget) {
    constexpr std::size_t kTargets = 40, kEach = 5;
    const UdpSocket sender = testing::loopback_socket();
    std::vector<UdpSocket> receivers;
    receivers.reserve(kTargets);
    for (std::size_t i = 0; i < kTargets; ++i) receivers.push_back(testing::loopback_socket());
    std::vector<Bytes> datagrams;
    datagrams.reserve(kEach);
    for (std::size_t i = 0; i < kEach; ++i)
        datagrams.emplace_back(i == 2 ? 50 : 100, static_cast<std::uint8_t>(i));
    OutgoingBatch batch(kTargets * kEach);
    for (const Bytes& datagram : datagrams) {
        for (const UdpSocket& receiver : receivers) batch.add(datagram, *receiver.local_address());
    }
    sender.send(batch, [](const SocketAddress&, const IoError& error) { ADD_FAILURE() << error.message(); });
    for (const UdpSocket& receiver : receivers) {
        Bytes buffer(200);
        for (const Bytes& datagram : datagrams) {
            const auto received = receiver.receive_from(buffer, monotonic_now() + testing::kTimeout);
            ASSERT_TRUE(received);
            EXPECT_EQ(to_bytes(ByteView(buffer).first(received->size)), datagram);
        }
    }
}

}  // namespace
}  // namespace quillomar::base
