/*
 * Checks how a channel with room for one value behaves when full or closed, and that an uncaught
 * exception in a thread ends the process.
 */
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

    // Whether this call blocks or comes after the first recv(), "second" arrives second.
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
    // Gives the sender time to block. If it is late, the closed channel refuses its value all the
    // same.
    std::this_thread::sleep_for(5ms);
    channel.close();
    sender->join();
    EXPECT_FALSE(channel.finished());
    EXPECT_EQ(channel.recv(), 1);
    EXPECT_EQ(channel.recv(), std::nullopt);
    EXPECT_TRUE(channel.finished());
}

TEST(ThreadDeathTest, UncaughtExceptionTerminatesTheProcess) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // The four backslashes are a pattern for a single one: the message must show the line break as
    // a backslash and an "n".
    EXPECT_DEATH(
        Thread::start("quillomar-a-long-thread-name", [] { throw std::runtime_error("no\nway"); })->join(),
        "thread 'quillomar-a-long-thread-name' failed: no\\\\nway");
}

}  // namespace
}  // namespace quillomar::base
