#include "pop/serve/rendezvous_table.h"

#include <gtest/gtest.h>

namespace quillomar::pop {
namespace {

base::SocketAddress from(const char* ip) { return {*base::IpAddress::parse(ip), 1}; }

TEST(RendezvousTable, OneNetworkCannotTakeItAll) {
    Instant now = Instant() + 1h;
    RendezvousTable table(now);
    for (std::uint64_t cid = 0; cid < 64; ++cid) {
        EXPECT_FALSE(table.admit(cid, from(cid % 2 ? "192.0.2.1" : "::ffff:192.0.2.2"), now));
    }
    EXPECT_EQ(table.admit(100, from("192.0.2.77"), now), RendezvousRefusal::PrefixFull);
    EXPECT_FALSE(table.admit(5, from("192.0.2.77"), now)) << "who is in stays in";
    EXPECT_FALSE(table.admit(100, from("192.0.3.1"), now));
    EXPECT_FALSE(table.admit(5, from("192.0.3.2"), now)) << "and makes room where it was";
    EXPECT_FALSE(table.admit(101, from("192.0.2.77"), now));
}

TEST(RendezvousTable, NewHostsComeSlowlyAndLeaveAfterThreeMinutes) {
    Instant now = Instant() + 1h;
    RendezvousTable table(now);
    std::uint64_t cid = 0;
    const auto admit = [&] {
        ++cid;
        return table.admit(cid, {base::IpAddress::v4(10, 0, static_cast<std::uint8_t>(cid), 1), 1}, now);
    };
    for (int i = 0; i < 256; ++i) EXPECT_FALSE(admit());
    EXPECT_EQ(admit(), RendezvousRefusal::RateLimited);
    now += 250ms;
    EXPECT_FALSE(admit());
    EXPECT_TRUE(table.find(1));

    now += 179800ms;
    EXPECT_EQ(table.prune_expired(now).size(), 256u);
    EXPECT_FALSE(table.find(1));
    EXPECT_TRUE(table.find(cid));
}

TEST(RendezvousTable, HostsThatAreAdmittedMakeWayForTheNext) {
    const Instant now = Instant() + 1h;
    RendezvousTable table(now);
    for (std::uint64_t cid = 0; cid < 4096; ++cid) {
        const base::IpAddress ip =
            base::IpAddress::v4(10, static_cast<std::uint8_t>(cid >> 8), static_cast<std::uint8_t>(cid), 1);
        ASSERT_FALSE(table.admit(cid, {ip, 1}, now)) << cid;
        if (cid >= 100) table.remove(cid - 100);
    }
}

TEST(RendezvousTable, GrowsWithTheRelay) {
    const Instant now = Instant() + 1h;
    RendezvousTable table(now, 10);
    const auto admit = [&](std::uint64_t cid, Instant at) {
        const base::IpAddress ip =
            base::IpAddress::v4(10, static_cast<std::uint8_t>(cid >> 8), static_cast<std::uint8_t>(cid), 1);
        return table.admit(cid, {ip, 1}, at);
    };
    for (std::uint64_t cid = 0; cid < 2560; ++cid) EXPECT_FALSE(admit(cid, now));
    EXPECT_EQ(admit(2560, now), RendezvousRefusal::RateLimited);
    EXPECT_FALSE(admit(2560, now + 25ms));
}

}  // namespace
}  // namespace quillomar::pop
