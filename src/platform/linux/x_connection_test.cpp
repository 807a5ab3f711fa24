#include <gtest/gtest.h>

#include <thread>

#include "platform/linux/x_connection.h"
#include "platform/testing/virtual_display.h"

namespace quillomar::platform {
namespace {

TEST(XConnection, AnyThreadCanCloseItAfterTheServerHasEnded) {
    testing::VirtualDisplay server;
    auto connection = XConnection::open();
    ASSERT_TRUE(connection);
    server.end();
    std::thread([&] { EXPECT_FALSE(connection->sync()); }).join();
    EXPECT_TRUE(connection->lost());
    EXPECT_FALSE(connection->sync());
}

}  // namespace
}  // namespace quillomar::platform
