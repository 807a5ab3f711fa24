#include "host/link/spare_copies.h"

#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

struct KnownRoad {
    KnownRoad(Duration round_trip, std::uint32_t loss_permille) {
        for (std::uint64_t id = 1; id <= 50; ++id) {
            now += 1s;
            estimate.probe_sent(id, sent_bytes += 50'000, now);
            estimate.answered(id, loss_permille, now += round_trip);
        }
    }

    Instant now{1h};
    std::uint64_t sent_bytes = 0;
    RoadEstimate estimate{now};
};

TEST(SpareCopies, AreSentIfRepairsWouldTakeLong) {
    const SpareCopies copies;
    const auto times = [&](const KnownRoad& road, std::size_t packets) {
        const SpareCopies::Load load{1400 * packets, packets, road.estimate.least_round_trip()};
        return copies.times_worth(load, road.sent_bytes, road.estimate, road.now);
    };
    const KnownRoad lossy(300ms, 20);
    EXPECT_EQ(times(lossy, 4), 3);
    EXPECT_EQ(times(lossy, 5000), 1) << "copies would delay other traffic";
    EXPECT_EQ(times(KnownRoad(300ms, 2), 4), 2);
    EXPECT_EQ(times(KnownRoad(300ms, 0), 4), 1);
    EXPECT_EQ(times(KnownRoad(5ms, 20), 4), 1) << "a repair is fast enough";
}

TEST(SpareCopies, AreLimitedToSmallFramesOnAnUnknownPath) {
    const SpareCopies copies;
    const RoadEstimate road(Instant(1h));
    EXPECT_EQ(copies.times_worth({1400, 1, {}}, 0, road, Instant(1h)), 2);
    EXPECT_EQ(copies.times_worth({140'000, 100, {}}, 0, road, Instant(1h)), 1);
}

TEST(SpareCopies, LeaveSomeBandwidthFree) {
    const KnownRoad road(300ms, 20);
    const SpareCopies::Load load{5600, 4, 300ms};
    SpareCopies copies;
    const std::uint64_t speed = road.estimate.bytes_per_second();
    for (Instant now = road.now; now < road.now + 10s; now += 100ms)
        copies.sent(speed / 10, road.estimate, now);
    EXPECT_EQ(copies.times_worth(load, road.sent_bytes, road.estimate, road.now + 10s), 1);
    EXPECT_EQ(copies.times_worth(load, road.sent_bytes, road.estimate, road.now + 20s), 3);
}

}  // namespace
}  // namespace quillomar::host
