#include "pop/client_grants.h"

#include <gtest/gtest.h>

namespace quillomar::pop {
namespace {

TEST(ClientGrants, LastForFifteenSecondsAndTheOldestMakeRoom) {
    const base::IpAddress client = base::IpAddress::v4(192, 0, 2, 1);
    ClientGrants grants;
    Instant now = Instant() + 1h;
    for (std::uint64_t host = 1; host <= ClientGrants::kMost; ++host) grants.record(host, client, now += 1us);
    EXPECT_TRUE(grants.has(1, client, now));
    grants.record(0, client, now);
    EXPECT_TRUE(grants.has(0, client, now));
    EXPECT_FALSE(grants.has(1, client, now));
    EXPECT_TRUE(grants.has(2, client, now));
    EXPECT_FALSE(grants.has(2, base::IpAddress::v4(192, 0, 2, 2), now));
    EXPECT_FALSE(grants.has(2, client, now + ClientGrants::kLifetime));
}

}  // namespace
}  // namespace quillomar::pop
