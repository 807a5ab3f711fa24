#include "host/relays/punches.h"

#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

TEST(PunchSchedule, SendsQuicklyAtFirstAndStopsAfterTwentySeconds) {
    PunchSchedule schedule;
    const auto client = [](std::uint16_t port) {
        return base::SocketAddress{base::IpAddress::v4(5, 6, 7, 8), port};
    };
    const Instant start = Instant() + 1h;
    ASSERT_TRUE(schedule.add(client(1), start));
    std::vector<Duration> pauses;
    Instant last = start;
    std::uint32_t sent = 0;
    for (Instant now = start; now < start + 20s; now = schedule.next_due()) {
        if (sent > 0 && pauses.size() < 8) pauses.push_back(now - last);
        last = now;
        sent += schedule.due(now).size();
    }
    EXPECT_EQ(pauses, (std::vector<Duration>{20ms, 30ms, 45ms, 67500us, 101250us, 151875us, 200ms, 200ms}));
    EXPECT_EQ(sent, 104u);
    EXPECT_EQ(schedule.add(client(1), start + 1s).error(), "skipped: duplicate burst active");
    EXPECT_EQ(schedule.take_ended(start + 20s).at(0).sent, sent);

    for (std::uint16_t i = 0; i < 8; ++i) ASSERT_TRUE(schedule.add(client(i), start + 20s));
    EXPECT_EQ(schedule.add(client(8), start + 20s).error(), "rejected: global punch cap reached");
    for (std::uint16_t i = 9; i < 32; ++i) {
        schedule.drop(client(i - 9 < 8 ? i - 9 : i - 1));
        ASSERT_TRUE(schedule.add(client(i), start + 20s)) << i;
    }
    schedule.drop(client(31));
    EXPECT_EQ(schedule.add(client(40), start + 21s).error(), "rejected: cid punch rate exhausted");
    EXPECT_TRUE(schedule.add(client(40), start + 81s));
}

}  // namespace
}  // namespace quillomar::host
