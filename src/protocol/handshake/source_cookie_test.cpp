#include "protocol/handshake/source_cookie.h"

#include <gtest/gtest.h>

namespace quillomar::protocol {
namespace {

TEST(SourceCookie, IsValidOnlyForItsKeyAndFields) {
    const crypto::Secret32 key(std::array<std::uint8_t, 32>{1});
    SourceCookie issued{3, 28'000'000, 77, base::IpAddress::parse("2001:db8::7").value(), {1, 2, 3}, {9}};
    Bytes cookie = issued.encode(key);
    EXPECT_EQ(cookie.size(), 111u);
    SourceCookie read = SourceCookie::decode(cookie).value();
    EXPECT_EQ(read, issued);
    EXPECT_TRUE(read.is_encoded_as(cookie, key));
    EXPECT_FALSE(read.is_encoded_as(cookie, crypto::Secret32(std::array<std::uint8_t, 32>{2})));
    cookie[10] ^= 1;
    EXPECT_FALSE(SourceCookie::decode(cookie).value().is_encoded_as(cookie, key));
    EXPECT_FALSE(SourceCookie::decode(ByteView(cookie).first(110)));
    cookie[14] = 4;
    EXPECT_FALSE(SourceCookie::decode(cookie)) << "an IPv4 cookie is shorter";
}

}  // namespace
}  // namespace quillomar::protocol
