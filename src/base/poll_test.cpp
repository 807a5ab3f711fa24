/*
 * Tests that a stop ends a wait even without a free descriptor, and that a channel can end a wait
 * for a socket.
 */
#include "base/poll.h"

#include <gtest/gtest.h>

#include "base/channel.h"
#include "base/testing/eventually.h"
#include "base/testing/loopback.h"
#include "base/testing/scoped_descriptor_exhaustion.h"
#include "base/thread.h"

namespace quillomar::base {
namespace {

TEST(Waker, StoppableWaitNeedsNoFileDescriptor) {
    std::stop_source stop;
    bool slept = true;
    std::thread waiting([&] {  // a thread that hasn't waited for anything yet
        // Keeps this thread from making its waker, so that both sleeps take the path that checks
        // the token in steps.
        const testing::ScopedDescriptorExhaustion none;
        EXPECT_FALSE(Waker::create());
        EXPECT_TRUE(sleep_until(monotonic_now() + 10ms, stop.get_token()));
        slept = sleep_until(monotonic_now() + testing::kTimeout, stop.get_token());
    });
    std::this_thread::sleep_for(100ms);
    stop.request_stop();
    waiting.join();
    EXPECT_FALSE(slept);
}

TEST(Waker, ChannelValueWakesASocketWait) {
    UdpSocket socket = testing::loopback_socket();
    auto waker = std::make_shared<Waker>();
    Channel<int> channel;
    channel.set_waker(waker);
    EXPECT_FALSE(wait_for_input({socket.fd(), waker->fd()}, monotonic_now() + 10ms).value());

    auto other = Thread::start("sender", [&] { channel.send(5); });
    EXPECT_TRUE(wait_for_input({socket.fd(), waker->fd()}, monotonic_now() + testing::kTimeout).value());
    // Clearing comes before receiving: a value sent in between then wakes the next wait instead of
    // being missed.
    waker->clear();
    EXPECT_EQ(channel.try_recv(), 5);
    EXPECT_FALSE(wait_for_input({socket.fd(), waker->fd()}, monotonic_now()).value());

    // Closing wakes the waiting side too, so that it can notice the end of the channel.
    channel.close();
    EXPECT_TRUE(wait_for_input({socket.fd(), waker->fd()}, monotonic_now()).value());
}

}  // namespace
}  // namespace quillomar::base
