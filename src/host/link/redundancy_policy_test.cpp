#include "host/link/redundancy_policy.h"

#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

struct KnownPath {
    KnownPath(Duration round_trip, std::uint32_t loss_permille) {
        for (std::uint64_t id = 1; id <= 50; ++id) {
            now += 1s;
            estimate.probe_sent(id, sent_bytes += 50'000, now);
            estimate.answered(id, loss_permille, now += round_trip);
        }
    }

    Instant now{1h};
    std::uint64_t sent_bytes = 0;
    BandwidthEstimator estimate{now};
};

TEST(RedundancyPolicy, SendsCopiesIfRepairsWouldTakeLong) {
    const RedundancyPolicy copies;
    const auto times = [&](const KnownPath& path, std::size_t packets) {
        const RedundancyPolicy::Load load{1400 * packets, packets, path.estimate.min_round_trip()};
        return copies.copies_to_send(load, path.sent_bytes, path.estimate, path.now);
    };
    const KnownPath lossy(300ms, 20);
    EXPECT_EQ(times(lossy, 4), 3);
    EXPECT_EQ(times(lossy, 5000), 1) << "copies would delay other traffic";
    EXPECT_EQ(times(KnownPath(300ms, 2), 4), 2);
    EXPECT_EQ(times(KnownPath(300ms, 0), 4), 1);
    EXPECT_EQ(times(KnownPath(5ms, 20), 4), 1) << "a repair is fast enough";
}

TEST(RedundancyPolicy, CopiesOnlySmallFramesOnAnUnknownPath) {
    const RedundancyPolicy copies;
    const BandwidthEstimator path(Instant(1h));
    EXPECT_EQ(copies.copies_to_send({1400, 1, {}}, 0, path, Instant(1h)), 2);
    EXPECT_EQ(copies.copies_to_send({140'000, 100, {}}, 0, path, Instant(1h)), 1);
}

TEST(RedundancyPolicy, LeavesSomeBandwidthFree) {
    const KnownPath path(300ms, 20);
    const RedundancyPolicy::Load load{5600, 4, 300ms};
    RedundancyPolicy copies;
    const std::uint64_t speed = path.estimate.bytes_per_second();
    for (Instant now = path.now; now < path.now + 10s; now += 100ms)
        copies.sent(speed / 10, path.estimate, now);
    EXPECT_EQ(copies.copies_to_send(load, path.sent_bytes, path.estimate, path.now + 10s), 1);
    EXPECT_EQ(copies.copies_to_send(load, path.sent_bytes, path.estimate, path.now + 20s), 3);
}

}  // namespace
}  // namespace quillomar::host
