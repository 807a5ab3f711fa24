/*
 * Checks that a flood from unknown senders neither uses up the room of other classes nor delays
 * them.
 */
#include "pop/server/control_inbox.h"

#include <gtest/gtest.h>

namespace quillomar::pop {
namespace {

TEST(ControlInbox, UnknownSendersDontDelayHosts) {
    ControlInbox inbox;
    int accepted = 0;
    for (int i = 0; i < 3000; ++i) accepted += inbox.put(bytes_of("unknown"), {}, SenderClass::Unknown);
    EXPECT_EQ(accepted, 2048);
    EXPECT_TRUE(inbox.put(bytes_of("verified"), {}, SenderClass::Verified));
    EXPECT_TRUE(inbox.put(bytes_of("host"), {}, SenderClass::Host));

    const auto taken = inbox.take(base::monotonic_now());
    // One verified and one host datagram, plus the 32 that a call takes from the unknown ones.
    ASSERT_EQ(taken.size(), 2u + 32u);
    EXPECT_EQ(text_of(taken[0].bytes), "host");
    EXPECT_EQ(text_of(taken[1].bytes), "verified");
}

}  // namespace
}  // namespace quillomar::pop
