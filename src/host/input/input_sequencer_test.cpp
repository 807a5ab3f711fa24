#include "host/input/input_sequencer.h"

#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

using Ids = std::vector<std::uint64_t>;

class InputSequencerTest : public ::testing::Test {
 protected:
    /// Returns the ids of the events that are next in order.
    Ids add(std::uint64_t id) {
        auto due = sequencer.add({.event_id = id, .body = {}}, now);
        some_lost = due.some_lost;
        Ids ids;
        for (const auto& event : due.events) ids.push_back(event.event_id);
        return ids;
    }

    InputSequencer sequencer;
    Instant now = base::monotonic_now();
    bool some_lost = false;
};

TEST_F(InputSequencerTest, DeliversEachEventOnceInOrder) {
    EXPECT_EQ(add(1), Ids{1});
    EXPECT_EQ(add(1), Ids{});
    EXPECT_EQ(add(3), Ids{});
    EXPECT_EQ(add(4), Ids{});
    EXPECT_EQ(add(3), Ids{});
    EXPECT_EQ(add(2), (Ids{2, 3, 4}));
    EXPECT_FALSE(some_lost);
}

TEST_F(InputSequencerTest, WaitsEightSecondsForLostEvents) {
    EXPECT_EQ(add(5), Ids{});
    now += 1s;
    EXPECT_EQ(add(8), Ids{});
    now += 7s - 1ms;
    EXPECT_EQ(add(5), Ids{});
    now += 1ms;
    EXPECT_EQ(add(6), (Ids{5, 6})) << "event 8 has waited for only 7 seconds";
    EXPECT_TRUE(some_lost);
    now += 1s;
    EXPECT_EQ(add(1), Ids{8}) << "event 7 was given up; event 1 is too late";
}

TEST_F(InputSequencerTest, QueuesAtMost256Events) {
    for (std::uint64_t id = 2; id < 514; id += 2) ASSERT_EQ(add(id), Ids{});
    EXPECT_EQ(add(1000), Ids{2});
    EXPECT_TRUE(some_lost);
    EXPECT_EQ(add(3), (Ids{3, 4}));
    EXPECT_FALSE(some_lost);
}

}  // namespace
}  // namespace quillomar::host
