#include "pop/replay_table.h"

#include <gtest/gtest.h>

#include "protocol/relay/relay_fields.h"

namespace quillomar::pop {
namespace {

constexpr std::uint64_t kNow = 1'000'000'000'000;

TEST(ReplayTable, AcceptsEachMessageOnceAndOnlyNearItsTime) {
    ReplayTable table;
    EXPECT_EQ(table.check("a", 5, kNow - protocol::kMessageLifetimeUs, kNow), "");
    EXPECT_EQ(table.check("b", 5, kNow - protocol::kMessageLifetimeUs - 1, kNow),
              "registration timestamp too old");
    EXPECT_EQ(table.check("b", 5, kNow + protocol::kMessageLifetimeUs, kNow), "");
    EXPECT_EQ(table.check("c", 5, kNow + protocol::kMessageLifetimeUs + 1, kNow),
              "registration timestamp in the future");
    EXPECT_EQ(table.check("a", 5, kNow, kNow), "registration nonce did not increase");
    EXPECT_EQ(table.check("b", 6, kNow, kNow), "registration timestamp regressed");
    EXPECT_EQ(table.check("a", 6, kNow, kNow), "");
}

TEST(ReplayTable, FloodOfNewNamesNeitherBlocksNorEvictsActiveOnes) {
    ReplayTable table(100);
    EXPECT_EQ(table.check("host", 1, kNow, kNow), "");
    for (std::uint64_t i = 2; i < 1000; ++i) {
        EXPECT_EQ(table.check(std::to_string(i), 1, kNow, kNow), "");
        if (i % 50 == 0) {
            EXPECT_EQ(table.check("host", i, kNow, kNow), "");
        }
    }
    EXPECT_EQ(table.check("host", 950, kNow, kNow), "registration nonce did not increase");
}

}  // namespace
}  // namespace quillomar::pop
