#include "base/tcp_stream.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include "base/testing/eventually.h"
#include "base/thread.h"

namespace quillomar::base {
namespace {

struct Pair {
    TcpStream client;
    TcpStream server;
};

Pair connected_pair() {
    auto listener = TcpListener::bind(SocketAddress{IpAddress::v4(127, 0, 0, 1)}).value();
    auto client = TcpStream::connect(*listener.local_address(), 5s).value();
    auto [server, peer] = listener.accept().value();
    EXPECT_EQ(peer, client.local_address());
    EXPECT_EQ(server.peer_address(), peer);
    return {std::move(client), std::move(server)};
}

TEST(TcpStream, SendsMoreThanTheSocketBufferHolds) {
    auto [client, server] = connected_pair();
    Bytes sent(8 << 20);
    for (std::size_t i = 0; i < sent.size(); ++i) sent[i] = static_cast<std::uint8_t>(i * i >> 7);
    auto writer = Thread::start("writer", [&stream = client, &sent] {
        EXPECT_TRUE(stream.write_all(sent));
        stream.shut_down_writing();
    });
    Bytes received(sent.size());
    ASSERT_TRUE(server.read_exact(received, monotonic_now() + testing::kTimeout));
    EXPECT_EQ(received, sent);
    EXPECT_EQ(server.read(received), 0u);
}

TEST(TcpStream, MeetsItsDeadlines) {
    auto [client, server] = connected_pair();
    Bytes buffer(4);
    EXPECT_EQ(server.try_read(buffer).error().kind(), IoErrorKind::WouldBlock);
    EXPECT_EQ(server.read(buffer, monotonic_now() + 20ms).error().kind(), IoErrorKind::WouldBlock);
    EXPECT_EQ(client.write_all(Bytes(32 << 20), monotonic_now() + 20ms).error().kind(),
              IoErrorKind::WouldBlock);
}

TEST(TcpStream, ResumesWithinASecondAfterAnInterruption) {
    constexpr int kRtoMaxMs = 44;
    const auto [client, server] = connected_pair();
    for (const TcpStream* stream : {&client, &server}) {
        int longest_pause_ms = 0;
        socklen_t length = sizeof longest_pause_ms;
        if (::getsockopt(stream->fd(), IPPROTO_TCP, kRtoMaxMs, &longest_pause_ms, &length) != 0)
            GTEST_SKIP() << "Linux before 6.15";
        EXPECT_EQ(longest_pause_ms, 1000);
    }
}

TEST(TcpStream, ReportsHowAConnectionEnds) {
    auto [client, server] = connected_pair();
    ASSERT_TRUE(client.write_all(bytes_of("ab")));
    client.shut_down();
    Bytes buffer(4);
    EXPECT_EQ(server.read_exact(buffer).error().kind(), IoErrorKind::UnexpectedEof);
    EXPECT_EQ(client.write_all(bytes_of("c")).error().kind(), IoErrorKind::BrokenPipe);

    auto closed =
        TcpListener::bind(SocketAddress{IpAddress::v4(127, 0, 0, 1)}).value().local_address().value();
    EXPECT_EQ(TcpStream::connect(closed, 5s).error().kind(), IoErrorKind::ConnectionRefused);
}

}  // namespace
}  // namespace quillomar::base
