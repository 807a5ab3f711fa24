#include "client/video/reference_order_gate.h"

#include <gmock/gmock.h>

namespace quillomar::client {
namespace {

using ::testing::ElementsAre;
using Ids = std::vector<std::uint64_t>;

struct ReferenceGate : ::testing::Test {
    ReferenceOrderGate gate;
    Instant now{1h};

    GateOutcome keyframe(std::uint64_t id) { return offer(id, 0, 0); }
    GateOutcome delta(std::uint64_t id, std::uint64_t anchor, std::uint32_t bytes = 100) {
        return offer(id, anchor, bytes);
    }
    GateOutcome offer(std::uint64_t id, std::uint64_t anchor, std::uint32_t bytes, bool reliable = false) {
        HeldFrame held;
        held.frame.frame_id = id;
        held.frame.dependency_frame_id = anchor;
        held.frame.keyframe = anchor == 0;
        held.frame.coded_frame_bytes = bytes;
        return gate.offer(std::move(held), now, reliable);
    }
    /// Polls every 10 ms until the gate gives up. Returns the time that this took.
    Duration gives_up_after(const Ids& in_progress, Duration round_trip = 50ms) {
        for (const Instant start = now; now - start < 10s; now += 10ms) {
            if (gate.poll(now, in_progress, round_trip).keyframe_needed) return now - start;
        }
        return Duration::max();
    }
    Ids released() {
        Ids ids;
        for (; gate.ready_count() > 0; gate.drop_next_ready())
            ids.push_back(gate.next_ready().frame.frame_id);
        return ids;
    }
};

TEST_F(ReferenceGate, ReleasesFramesInOrder) {
    keyframe(10);
    delta(11, 10);
    EXPECT_TRUE(delta(13, 10).held);
    EXPECT_EQ(delta(13, 10).dropped, 1u) << "frame 13 is already waiting";
    EXPECT_THAT(released(), ElementsAre(10, 11));
    delta(12, 10);
    EXPECT_THAT(released(), ElementsAre(12, 13));
    EXPECT_EQ(delta(12, 10).dropped, 1u) << "frame 12 was already released";
    EXPECT_TRUE(gate.empty());
}

TEST_F(ReferenceGate, SkipsToANewKeyframe) {
    keyframe(10);
    delta(12, 10);
    delta(21, 20);
    EXPECT_EQ(keyframe(20).dropped, 1u);
    EXPECT_THAT(released(), ElementsAre(10, 20, 21));
    EXPECT_EQ(delta(14, 10).dropped, 1u);
    EXPECT_TRUE(delta(22, 10).held) << "it depends on another keyframe";
}

TEST_F(ReferenceGate, GivesUpOnAGapThatIsntRepaired) {
    keyframe(29);
    delta(32, 29);
    released();
    EXPECT_EQ(gives_up_after({}), 200ms);
    EXPECT_TRUE(gate.empty());
    EXPECT_TRUE(delta(33, 29).held) << "only a keyframe can resolve this";
    EXPECT_EQ(gives_up_after({}, 150ms), 300ms) << "a repeated request extends the wait";

    keyframe(40);
    delta(43, 40);
    EXPECT_EQ(gives_up_after({42}), 6s) << "frame 42 is still being repaired";
    delta(51, 50);
    EXPECT_EQ(gives_up_after({50}), 6s) << "its keyframe is still being repaired";
    delta(61, 59);
    EXPECT_EQ(gives_up_after({62}), 200ms) << "only frames after the gap are in flight";
}

TEST_F(ReferenceGate, GivesUpImmediatelyOnAReliableStream) {
    const GateOutcome outcome = offer(5, 1, 100, /*reliable=*/true);
    EXPECT_TRUE(outcome.held);
    EXPECT_TRUE(outcome.keyframe_needed);
    EXPECT_EQ(outcome.flushed, 1u);
}

TEST_F(ReferenceGate, LimitsFramesAndBytesHeld) {
    std::size_t frames = 0;
    while (!delta(10 + frames, 1).keyframe_needed) ASSERT_LE(++frames, 360u);
    EXPECT_EQ(frames, 360u);

    constexpr std::uint32_t kMiB = 1 << 20;
    keyframe(1000);
    for (std::uint64_t id = 1001; id < 1100; ++id) {
        delta(id, 1000, 10 * kMiB);
        released();
    }
    for (std::uint64_t id = 1101; id < 1105; ++id) ASSERT_FALSE(delta(id, 1000, 12 * kMiB).keyframe_needed);
    EXPECT_EQ(delta(1105, 1000, 1).flushed, 5u);
}

}  // namespace
}  // namespace quillomar::client
