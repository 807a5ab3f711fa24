#include "client/connect/last_good_path.h"

#include <gtest/gtest.h>

namespace quillomar::client {
namespace {

TEST(LastGoodPaths, OnlyOneReconnectSkipsTheDirectPath) {
    LastGoodPaths paths;
    const Instant start;
    paths.record_last_good("host", ConnectionPath::RelayTcp, start);
    EXPECT_FALSE(paths.take_relay_fast_path("HOST", start));
    EXPECT_FALSE(paths.take_relay_fast_path("host", start + 600s));
    EXPECT_TRUE(paths.take_relay_fast_path("host", start + 599'900ms));
    EXPECT_FALSE(paths.take_relay_fast_path("host", start + 599'900ms))
        << "only one reconnect skips the direct path";

    paths.record_last_good("host", ConnectionPath::RelayTcp, start);
    paths.record_last_good("host", ConnectionPath::Relay, start);
    EXPECT_FALSE(paths.take_relay_fast_path("host", start));
}

}  // namespace
}  // namespace quillomar::client
