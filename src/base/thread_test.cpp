#include "base/thread.h"

#include <gtest/gtest.h>

#include "base/channel.h"
#include "base/testing/eventually.h"

namespace quillomar::base {
namespace {

TEST(Thread, DestructorJoins) {
    bool ran = false;
    {
        auto thread = Thread::start("quillomar-a-long-thread-name", [&ran, own = std::make_unique<int>(1)] {
            std::this_thread::sleep_for(5ms);
            ran = true;
        });
        ASSERT_TRUE(thread);
    }
    EXPECT_TRUE(ran);
}

TEST(Thread, StopRequestEndsEveryWait) {
    Channel<int> channel;
    const Waker silent;
    const Instant never = monotonic_now() + 10min;
    const std::vector<std::function<void(const std::stop_token&)>> waits = {
        [&](const std::stop_token& stop) { EXPECT_FALSE(channel.recv(stop)); },
        [&](const std::stop_token& stop) { EXPECT_FALSE(channel.recv_until(never, stop)); },
        [&](const std::stop_token& stop) {
            EXPECT_FALSE(wait_for_input({silent.fd()}, never, stop).value());
        },
        [&](const std::stop_token& stop) { EXPECT_FALSE(sleep_until(never, stop)); },
    };
    for (std::size_t i = 0; i < waits.size(); ++i) {
        for (const Duration head_start : {0ms, 2ms}) {
            auto thread = Thread::start("waiter", waits[i]).value();
            EXPECT_FALSE(thread.join_until(monotonic_now() + head_start));
            thread.request_stop();
            ASSERT_TRUE(thread.join_until(monotonic_now() + testing::kTimeout)) << "wait " << i;
            EXPECT_TRUE(thread.finished());
        }
    }
}

TEST(Thread, StoppedWaitDoesntShortenTheNextOne) {
    std::stop_source over;
    over.request_stop();
    EXPECT_FALSE(sleep_until(monotonic_now() + 10min, over.get_token()));
    const Instant due = monotonic_now() + 3ms;
    EXPECT_TRUE(sleep_until(due, std::stop_source().get_token()));
    EXPECT_GE(monotonic_now(), due);
}

TEST(Thread, DestructorRequestsStop) {
    Channel<int> channel;
    auto thread = Thread::start("first", [&](const std::stop_token& stop) { channel.recv(stop); });
    thread = Thread::start("second", [&](const std::stop_token& stop) { channel.recv(stop); });
}

}  // namespace
}  // namespace quillomar::base
