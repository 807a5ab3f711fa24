#include "pop/server/receive_loop.h"

#include <gtest/gtest.h>

namespace quillomar::pop {
namespace {

TEST(ArrivalRate, OnlyABusyRelayWaitsForMoreDatagrams) {
    struct Case {
        Duration apart;
        std::size_t at_once;
        bool waits;
    };
    for (const Case& c : {Case{500us, 1, false}, {20us, 1, true}, {1ms, 10, true}, {1ms, 64, false}}) {
        ArrivalRate arrival_rate;
        Instant now = Instant() + 1h;
        bool waits = false;
        for (int i = 0; i < 1000; ++i) waits = arrival_rate.should_wait_for_more(c.at_once, now += c.apart);
        EXPECT_EQ(waits, c.waits) << c.at_once << " each " << c.apart / 1us << " us";
        now += 1s;
        arrival_rate.should_wait_for_more(1, now);
        EXPECT_FALSE(arrival_rate.should_wait_for_more(1, now)) << "there is little traffic again";
    }
}

}  // namespace
}  // namespace quillomar::pop
