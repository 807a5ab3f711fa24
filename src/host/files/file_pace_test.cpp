#include "host/files/file_pace.h"

#include <gtest/gtest.h>

#include <deque>

namespace quillomar::host {
namespace {

/// Result of sending a file for ten seconds through a bottleneck: the share of the bandwidth that was used,
/// and the average queueing delay in the last five seconds.
struct Result {
    double used;
    Duration queue;
};
Result send_through(std::uint64_t bytes_per_second, Duration there_and_back) {
    FilePace pace;
    const Duration per_block = Duration(1s) * 1100 / bytes_per_second;
    Instant now{}, free{}, end = now + 10s;
    std::deque<std::pair<Instant, Instant>> in_flight;  // acknowledged, sent
    std::uint64_t blocks = 0, late_blocks = 0;
    Duration waited{};
    while (now < end) {
        while (in_flight.size() < pace.blocks()) {
            free = std::max(free, now) + per_block;
            in_flight.emplace_back(free + there_and_back, now);
            if (end - now > 5s) continue;
            ++late_blocks;
            waited += free - now - per_block;
        }
        const auto [acknowledged, sent] = in_flight.front();
        in_flight.pop_front();
        now = std::max(now, acknowledged);
        pace.acknowledged(1, acknowledged - sent, now);
        ++blocks;
    }
    return {static_cast<double>(blocks) * 1100 / 10 / static_cast<double>(bytes_per_second),
            waited / static_cast<std::int64_t>(late_blocks)};
}

TEST(FilePace, UsesTheBandwidthWithoutBuildingAQueue) {
    for (const std::uint64_t megabits : {2, 10, 50, 100}) {
        for (const Duration round_trip : {Duration(1ms), Duration(15ms)}) {
            const Result result = send_through(megabits * 125'000, round_trip);
            EXPECT_GT(result.used, 0.8) << megabits << " Mbit/s, " << round_trip / 1ms << " ms";
            EXPECT_LT(result.queue, 30ms) << megabits << " Mbit/s, " << round_trip / 1ms << " ms";
        }
    }
}

}  // namespace
}  // namespace quillomar::host
