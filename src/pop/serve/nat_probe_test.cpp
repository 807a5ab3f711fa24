#include "pop/serve/nat_probe.h"

#include <gtest/gtest.h>

#include "base/hex.h"
#include "base/testing/loopback.h"

namespace quillomar::pop {
namespace {

const Bytes kTransaction = *base::from_hex("2112a442b7e7a701bc34d686fa87dfae");

Bytes request(std::size_t size) {
    Bytes request;
    base::ByteWriter(request).u16(1).u16(static_cast<std::uint16_t>(size - 20)).bytes(kTransaction);
    request.resize(size);
    return request;
}

// The addresses of RFC 5769, sections 2.2 and 2.3.
TEST(NatProbe, AnswersWithTheAddressThatItSees) {
    const auto v4 = build_stun_binding_response(request(32), {*base::IpAddress::parse("192.0.2.1"), 32853});
    ASSERT_TRUE(v4);
    EXPECT_EQ(base::to_hex(*v4), "0101000c" + base::to_hex(kTransaction) + "002000080001a147e112a643");
    const base::SocketAddress source{*base::IpAddress::parse("2001:db8:1234:5678:11:2233:4455:6677"), 32853};
    const auto v6 = build_stun_binding_response(request(44), source);
    ASSERT_TRUE(v6);
    EXPECT_EQ(base::to_hex(*v6),
              "01010018" + base::to_hex(kTransaction) + "002000140002a1470113a9faa5d3f179bc25f4b5bed2b9d9");
}

TEST(NatProbe, AnswersNothingThatIsShorterThanTheAnswer) {
    const base::SocketAddress v4{*base::IpAddress::parse("192.0.2.1"), 1},
        v6{*base::IpAddress::parse("::1"), 1};
    EXPECT_FALSE(build_stun_binding_response(request(20), v4));
    EXPECT_FALSE(build_stun_binding_response(request(31), v4));
    EXPECT_FALSE(build_stun_binding_response(request(43), v6));
    Bytes wrong_length = request(56);
    wrong_length.pop_back();
    EXPECT_FALSE(build_stun_binding_response(wrong_length, v4));
    Bytes no_cookie = request(56);
    no_cookie[4] = 0;
    EXPECT_FALSE(build_stun_binding_response(no_cookie, v4));
}

TEST(NatProbe, TheResponderLimitsEachSource) {
    base::UdpSocket server = testing::loopback_socket(), client = testing::loopback_socket();
    const auto address = *server.local_address();
    const auto responder = start_probe_responder(std::move(server));
    ASSERT_TRUE(responder);
    for (int i = 0; i < 21; ++i) ASSERT_TRUE(client.send_to({&kProbe, 1}, address));
    const Bytes stun = request(56);
    ASSERT_TRUE(client.send_to(stun, address));

    Bytes buffer(100);
    for (int i = 0; i < 20; ++i) {
        const auto answer = client.receive_from(buffer, base::monotonic_now() + 5s);
        ASSERT_TRUE(answer);
        EXPECT_EQ(answer->size, 1u);
        EXPECT_EQ(buffer[0], kProbeAnswer);
    }
    EXPECT_FALSE(client.receive_from(buffer, base::monotonic_now() + 20ms)) << "the source has had its share";
}

}  // namespace
}  // namespace quillomar::pop
