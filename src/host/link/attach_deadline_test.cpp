#include "host/link/attach_deadline.h"

#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

TEST(AttachDeadline, LimitsSetupButNotRunningSessions) {
    const Instant start = Instant() + 1h;
    const auto failure = [](const Outcome<base::IoError>& outcome) {
        return outcome ? "" : outcome.error().message();
    };
    AttachDeadline idle(start);
    EXPECT_EQ(failure(idle.check(start + 89s)), "");
    EXPECT_EQ(failure(idle.check(start + 90s)), "idle attach deadline passed");
    EXPECT_EQ(failure(idle.commit(start)), "idle attach deadline passed") << "remains expired";

    AttachDeadline slow(start);
    slow.controller_arrived(start + 60s);
    slow.controller_arrived(start + 100s);
    EXPECT_EQ(failure(slow.claim(start + 149s)), "");
    EXPECT_FALSE(slow.cancel()) << "a controller is authenticating";
    EXPECT_EQ(failure(slow.check(start + 150s)), "pre-authentication lifetime passed");

    AttachDeadline used(start);
    used.session_started();
    EXPECT_EQ(failure(used.commit(start + 10s)), "");
    used.mark_in_use();
    EXPECT_FALSE(used.release_if_idle());
    EXPECT_EQ(failure(used.check(start + 10h)), "");
    used.session_ended(start + 10h);
    EXPECT_TRUE(used.release_if_idle());
    EXPECT_EQ(failure(used.check(start + 10h + 89s)), "");
    EXPECT_TRUE(used.cancel());
    EXPECT_EQ(failure(used.check(start + 10h)), "attach cancelled by its supervisor");
    used.writer_failed();
    EXPECT_EQ(failure(used.check(start + 10h)), "attach writer stopped");
}

}  // namespace
}  // namespace quillomar::host
