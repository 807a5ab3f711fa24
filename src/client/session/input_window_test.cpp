#include "client/session/input_window.h"

#include <gtest/gtest.h>

namespace quillomar::client {
namespace {

struct InputWindow : ::testing::Test {
    InputPendingWindow window;
    Instant start{1h};

    void record(int count) {
        for (int i = 0; i < count; ++i) window.record(Bytes(1), 7, start);
        window.take_sendable(start);
    }
    std::vector<std::uint64_t> due(Duration after, Duration round_trip) {
        std::vector<std::uint64_t> ids;
        for (const auto& event : window.due_for_retransmit(start + after, round_trip, 8)) {
            ids.push_back(event.event_id);
        }
        return ids;
    }
};

using Ids = std::vector<std::uint64_t>;

TEST_F(InputWindow, ResendsTheOldestEventsFirstWithBackoff) {
    record(10);
    EXPECT_EQ(due(39ms, 10ms), Ids());
    EXPECT_EQ(due(59ms, 20ms), Ids());
    EXPECT_EQ(due(60ms, 20ms), (Ids{1, 2, 3, 4, 5, 6, 7, 8}));
    EXPECT_EQ(due(60ms, 20ms), (Ids{9, 10}));
    EXPECT_EQ(due(179ms, 20ms), Ids());
    EXPECT_EQ(due(180ms, 20ms).size(), 8u);
}

TEST_F(InputWindow, MeasuresTheRoundTripOnlyWithEventsSentOnce) {
    record(2);
    due(100ms, 10ms);
    EXPECT_EQ(window.ack_cumulative(2, start + 120ms), std::nullopt);
    for (const Duration after : {130ms, 140ms}) {
        window.record(Bytes(1), 7, start + after);
        window.take_sendable(start + after);
    }
    EXPECT_EQ(window.ack_cumulative(3, start + 160ms), 30ms);
    EXPECT_EQ(window.ack_cumulative(~std::uint64_t{0}, start + 200ms), std::nullopt)
        << "the host was busy with the previous event";
    EXPECT_EQ(due(10s, 10ms), Ids());
}

TEST_F(InputWindow, GivesUpAfterSixSecondsWithoutAcknowledgement) {
    record(1);
    EXPECT_FALSE(window.has_timed_out(start + 5999ms));
    EXPECT_TRUE(window.has_timed_out(start + 6s));
    window.resume(start + 60s);
    EXPECT_FALSE(window.has_timed_out(start + 61s));
    EXPECT_TRUE(window.has_timed_out(start + 66s));
}

TEST_F(InputWindow, LongTextDoesntTimeOutWhileItProgresses) {
    constexpr std::uint64_t kCharacters = 2000;
    record(kCharacters);
    for (std::uint64_t happened = 1; happened <= kCharacters; ++happened) {
        const Duration after = 7ms * happened;
        due(after, 1ms);
        ASSERT_FALSE(window.has_timed_out(start + after)) << happened;
        window.ack_cumulative(happened, start + after);
        const auto next = window.take_sendable(start + after);
        ASSERT_EQ(next.size(), happened + 200 <= kCharacters) << happened;
    }
    record(1);
    EXPECT_TRUE(window.has_timed_out(start + 7ms * kCharacters + 6s));
}

/// A host that pauses for a while, for example to change its display mode, isn't considered lost.
TEST_F(InputWindow, SurvivesAPausedHost) {
    record(1);
    for (Duration after = 0ms; after < 5s; after += 25ms) due(after, 1ms);
    EXPECT_FALSE(window.has_timed_out(start + 5s));
}

}  // namespace
}  // namespace quillomar::client
