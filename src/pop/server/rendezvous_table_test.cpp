#include "pop/server/rendezvous_table.h"

#include <gtest/gtest.h>

namespace quillomar::pop {
namespace {

constexpr std::uint64_t kMaxHosts = 1024;

class RendezvousTableTest : public ::testing::Test {
 protected:
    std::optional<std::uint64_t> enter(std::uint64_t cid, std::uint64_t network) {
        const auto high = static_cast<std::uint8_t>(network >> 8), low = static_cast<std::uint8_t>(network);
        return table_.enter(cid, {base::IpAddress::v4(10, high, low, static_cast<std::uint8_t>(cid)), 1},
                            now_);
    }

    Instant now_ = Instant() + 1h;
    RendezvousTable table_;
};

TEST_F(RendezvousTableTest, ForgedHostsNeitherBlockNorEvictOthers) {
    std::uint64_t made_up = 10'000;
    const auto flood = [&] {
        made_up += 2 * kMaxHosts;
        for (std::uint64_t i = 0; i < 2 * kMaxHosts; ++i) enter(made_up + i, i % 16);
    };
    flood();
    for (std::uint64_t cid = 0; cid < 30; ++cid) {  // an office
        EXPECT_TRUE(enter(cid, 100));
        flood();
    }
    for (std::uint64_t cid = 0; cid < 30; ++cid) EXPECT_TRUE(table_.find(cid));
}

TEST_F(RendezvousTableTest, LongestSilentHostIsEvicted) {
    for (std::uint64_t cid = 0; cid < kMaxHosts; ++cid) EXPECT_FALSE(enter(cid, 1));
    EXPECT_FALSE(enter(0, 1)) << "a known host needs no free slot";
    EXPECT_EQ(enter(kMaxHosts, 2), 1u);
    EXPECT_FALSE(table_.find(1));
    EXPECT_FALSE(enter(2, 2)) << "the host has moved to another network";
    table_.remove(3);
    EXPECT_FALSE(enter(kMaxHosts + 1, 2));
    EXPECT_EQ(enter(kMaxHosts + 2, 2), 4u);
}

TEST_F(RendezvousTableTest, HostsExpireAfterThreeMinutes) {
    enter(1, 1);
    now_ += 1s;
    enter(2, 1);
    now_ += 179s;
    EXPECT_EQ(table_.prune_expired(now_), std::vector<std::uint64_t>{1});
    EXPECT_TRUE(table_.find(2));
}

TEST(RendezvousTable, CapacityIsConfigurable) {
    RendezvousTable table(10);
    for (std::uint64_t cid = 0; cid < 10 * kMaxHosts; ++cid) EXPECT_FALSE(table.enter(cid, {}, Instant()));
    EXPECT_TRUE(table.enter(10 * kMaxHosts, {}, Instant()));
}

}  // namespace
}  // namespace quillomar::pop
