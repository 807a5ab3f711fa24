#include "base/suspension.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "base/testing/eventually.h"

namespace quillomar::base {
namespace {

/// A stopped process continues its other waits afterwards, like one on a suspended computer.
TEST(Suspension, CountsTowardsTheSleepingTime) {
    EXPECT_TRUE(testing::eventually("the end of the wait, immediately after the computer woke up", [] {
        const pid_t sleeper = ::fork();
        if (sleeper == 0) ::_exit(sleep_including_suspend(1s) ? 0 : 1);
        std::this_thread::sleep_for(50ms);  // the process waits by then
        ::kill(sleeper, SIGSTOP);
        std::this_thread::sleep_for(1s);
        ::kill(sleeper, SIGCONT);
        const Instant woken = monotonic_now();
        int status = -1;
        ::waitpid(sleeper, &status, 0);
        EXPECT_EQ(status, 0);
        return monotonic_now() - woken < 700ms;
    }));
}

TEST(Suspension, EndsWhenAStopIsRequested) {
    std::stop_source stop;
    EXPECT_TRUE(sleep_including_suspend(1ms, stop.get_token()));
    stop.request_stop();
    EXPECT_FALSE(sleep_including_suspend(1h, stop.get_token()));
}

}  // namespace
}  // namespace quillomar::base
