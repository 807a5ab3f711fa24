#include "pop/recent_events.h"

#include <gtest/gtest.h>

namespace quillomar::pop {
namespace {

TEST(RecentEvents, ExpireAndEvictTheOldest) {
    const Instant start = Instant() + 1h;
    RecentEvents<int> events(10s, 3);
    events.record(1, start);
    events.record(2, start + 1s);
    events.record(1, start + 2s);
    events.record(3, start + 3s);
    EXPECT_TRUE(events.has(2, start + 10s));
    EXPECT_FALSE(events.has(2, start + 11s));
    events.record(4, start + 4s);
    EXPECT_FALSE(events.has(2, start + 4s));
    EXPECT_TRUE(events.has(1, start + 4s)) << "the event has happened again since";
    events.forget(1);
    EXPECT_FALSE(events.has(1, start + 4s));
}

}  // namespace
}  // namespace quillomar::pop
