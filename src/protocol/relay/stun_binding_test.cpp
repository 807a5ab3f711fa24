#include "protocol/relay/stun_binding.h"

#include <gtest/gtest.h>

#include "base/hex.h"

namespace quillomar::protocol {
namespace {

const Bytes kTransaction = *base::from_hex("2112a442b7e7a701bc34d686fa87dfae");

Bytes request(std::size_t size) {
    Bytes request;
    base::ByteWriter(request).u16(1).u16(static_cast<std::uint16_t>(size - 20)).bytes(kTransaction);
    request.resize(size);
    return request;
}

// Addresses from RFC 5769, sections 2.2 and 2.3.
const base::SocketAddress kV4{*base::IpAddress::parse("192.0.2.1"), 32853};
const base::SocketAddress kV6{*base::IpAddress::parse("2001:db8:1234:5678:11:2233:4455:6677"), 32853};

TEST(StunBinding, ReplyContainsThePeersAddress) {
    const auto v4 = build_stun_binding_response(request(32), kV4);
    ASSERT_TRUE(v4);
    EXPECT_EQ(base::to_hex(*v4), "0101000c" + base::to_hex(kTransaction) + "002000080001a147e112a643");
    const auto v6 = build_stun_binding_response(request(44), kV6);
    ASSERT_TRUE(v6);
    EXPECT_EQ(base::to_hex(*v6),
              "01010018" + base::to_hex(kTransaction) + "002000140002a1470113a9faa5d3f179bc25f4b5bed2b9d9");

    const StunTransaction transaction{'Z', 'Q', 1};
    const Bytes question = build_stun_binding_request(transaction);
    EXPECT_EQ(question.size(), 56u);
    for (const auto& address : {kV4, kV6}) {
        const auto answer =
            parse_stun_binding_response(build_stun_binding_response(question, address).value());
        ASSERT_TRUE(answer);
        EXPECT_EQ(answer->mapped, address);
        EXPECT_EQ(answer->transaction, transaction);
    }
}

TEST(StunBinding, IgnoresRequestsShorterThanTheReply) {
    EXPECT_FALSE(build_stun_binding_response(request(20), kV4));
    EXPECT_FALSE(build_stun_binding_response(request(31), kV4));
    EXPECT_FALSE(build_stun_binding_response(request(43), kV6));
    Bytes wrong_length = request(56);
    wrong_length.pop_back();
    EXPECT_FALSE(build_stun_binding_response(wrong_length, kV4));
    Bytes no_cookie = request(56);
    no_cookie[4] = 0;
    EXPECT_FALSE(build_stun_binding_response(no_cookie, kV4));
}

TEST(StunBinding, ReadsTheAddressAmongOtherAttributes) {
    const auto response = [](const std::string& attributes) {
        Bytes datagram;
        const Bytes body = *base::from_hex(attributes);
        base::ByteWriter(datagram)
            .u16(0x0101)
            .u16(static_cast<std::uint16_t>(body.size()))
            .bytes(kTransaction);
        base::ByteWriter(datagram).bytes(body);
        return parse_stun_binding_response(datagram);
    };
    const std::string address = "002000080001a147e112a643";
    EXPECT_EQ(response("80220003414243ff" + address).value().mapped, kV4) << "odd lengths are padded";
    EXPECT_FALSE(response("")) << "no address";
    EXPECT_FALSE(response("0020000c0001a147e112a64300000000")) << "IPv4 has four bytes";
    EXPECT_FALSE(response("802200ff41424300" + address)) << "the attribute extends past the end";
}

}  // namespace
}  // namespace quillomar::protocol
