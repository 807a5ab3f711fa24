#include "base/channel.h"

#include <gtest/gtest.h>

#include "base/testing/eventually.h"
#include "base/thread.h"

namespace quillomar::base {
namespace {

TEST(Channel, FullChannelRefusesOrBlocksWithoutLosingTheValue) {
    Channel<std::string> channel(1);
    std::string first = "first", second = "second";
    EXPECT_EQ(channel.try_send(std::move(first)), Sent::Ok);
    EXPECT_EQ(channel.try_send(std::move(second)), Sent::Full);
    EXPECT_EQ(second, "second");  // NOLINT(bugprone-use-after-move): a full channel doesn't move the value

    auto sender = Thread::start("sender", [&] { EXPECT_TRUE(channel.send(std::move(second))); });
    EXPECT_EQ(channel.recv(), "first");
    EXPECT_EQ(channel.recv(), "second");
    EXPECT_FALSE(channel.recv_until(monotonic_now() + 5ms));
    EXPECT_FALSE(channel.finished());
}

TEST(Channel, ClosingWakesAllWaitersAndKeepsQueuedValues) {
    Channel<int> channel(1);
    ASSERT_TRUE(channel.send(1));
    auto sender = Thread::start("sender", [&] { EXPECT_FALSE(channel.send(2)); });
    std::this_thread::sleep_for(5ms);
    channel.close();
    sender->join();
    EXPECT_FALSE(channel.finished());
    EXPECT_EQ(channel.recv(), 1);
    EXPECT_EQ(channel.recv(), std::nullopt);
    EXPECT_TRUE(channel.finished());
}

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

TEST(ThreadDeathTest, UncaughtExceptionTerminatesTheProcess) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_DEATH(
        Thread::start("quillomar-a-long-thread-name", [] { throw std::runtime_error("no\nway"); })->join(),
        "thread 'quillomar-a-long-thread-name' failed: no\\\\nway");
}

}  // namespace
}  // namespace quillomar::base
