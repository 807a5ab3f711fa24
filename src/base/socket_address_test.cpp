#include "base/socket_address.h"

#include <gtest/gtest.h>

#include "base/native_address.h"

namespace quillomar::base {
namespace {

TEST(SocketAddress, SurvivesConversionToTextAndSockaddr) {
    for (std::string_view text : {"192.0.2.1:21230", "[2001:db8::1]:0", "[fe80::1%3]:65535"}) {
        auto address = SocketAddress::parse(text);
        ASSERT_TRUE(address) << text;
        EXPECT_EQ(address->text(), text);
        EXPECT_EQ(NativeAddress(*address).address(), address) << text;
    }
    for (std::string_view text :
         {"192.0.2.1", "2001:db8::1:80", "[192.0.2.1]:80", "192.0.2.1%3:80", "[fe80::1%]:80",
          "[fe80::1%eth0]:80", "192.0.2.1:65536", "192.0.2.1:", "[::1]80"}) {
        EXPECT_FALSE(SocketAddress::parse(text)) << text;
    }
}

}  // namespace
}  // namespace quillomar::base
