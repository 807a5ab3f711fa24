/*
 * Drives a scheduler with a simulated clock and checks which notification is due after each step.
 * The fixture holds the clock, the lock state and one AudioActivity that the sessions of a test
 * share. after() is more than a query: the scheduler treats what it returns as shown, which is why
 * some tests call it and ignore the result.
 */
#include "host/desktop/notification_scheduler.h"

#include <gtest/gtest.h>

namespace quillomar::host {
namespace {

NoticeEvent started(bool audio, std::uint64_t devices, bool password) {
    return notice_event::Started{audio, devices, password};
}
NoticeEvent ended(std::uint32_t connections) { return notice_event::Ended{connections}; }
NoticeEvent missed(std::uint32_t connections, std::uint64_t devices, bool password) {
    return notice_event::Missed{connections, devices, password};
}

using ControllerId = NotificationScheduler::ControllerId;

ControllerId device(std::uint8_t number) { return crypto::Ed25519PublicKey{number}; }
const ControllerId kGuest = std::nullopt;

struct NotificationSchedulerTest : ::testing::Test {
    NotificationScheduler plan;
    Instant now = Instant() + 1h;
    bool locked = false;
    std::shared_ptr<AudioActivity> sound = std::make_shared<AudioActivity>();

    void start(NotificationScheduler::SessionId session, const ControllerId& controller) {
        plan.start(session, controller, sound);
    }
    void end(NotificationScheduler::SessionId session) { plan.end(session, now); }
    /// Advances the clock and returns the notification that is due then.
    std::optional<NoticeEvent> after(Duration while_ = 0s) {
        now += while_;
        return plan.next(now, [&] { return locked; });
    }
    bool is_still_valid(const NoticeEvent& notice) {
        return plan.is_still_valid(notice, now, [&] { return locked; });
    }
};
constexpr auto kNothing = std::nullopt;

TEST_F(NotificationSchedulerTest, AnnouncesStartAndEndOfASession) {
    EXPECT_TRUE(plan.idle());
    start(1, device(1));
    EXPECT_EQ(after(), started(false, 1, false));
    EXPECT_EQ(after(1min), kNothing);
    end(1);
    // One millisecond before the 8 seconds are over nothing is due; at exactly 8 seconds the
    // period ends.
    EXPECT_EQ(after(7999ms), kNothing);
    EXPECT_EQ(after(1ms), ended(1));
    EXPECT_TRUE(plan.idle());
}

TEST_F(NotificationSchedulerTest, AnnouncesNewControllersAndAudio) {
    start(1, device(1));
    after();
    start(2, device(1));
    EXPECT_EQ(after(), kNothing) << "a second session of the same device";
    start(3, device(2));
    EXPECT_EQ(after(), started(false, 2, false));
    start(4, kGuest);
    EXPECT_EQ(after(), started(false, 2, true));
    end(4);
    EXPECT_EQ(after(), kNothing);

    sound->sent(now);
    // Sound still counts as active 3 seconds after it was sent, but not after 4. Its return isn't
    // announced, because this notification has already told of it.
    EXPECT_EQ(after(3s), started(true, 2, false));
    EXPECT_EQ(after(1s), kNothing) << "audio has stopped";
    sound->sent(now);
    EXPECT_EQ(after(), kNothing);
}

TEST_F(NotificationSchedulerTest, QuickReconnectIsNotAnnounced) {
    start(1, device(1));
    after();
    end(1);
    EXPECT_EQ(after(7s), kNothing);
    // The device returns after 7 of the 8 seconds, so the period goes on and its end counts both
    // connections.
    start(2, device(1));
    EXPECT_EQ(after(1min), kNothing);
    end(2);
    EXPECT_EQ(after(8s), ended(2));
}

TEST_F(NotificationSchedulerTest, SummarizesSessionsDuringAScreenLock) {
    locked = true;
    for (int session = 1; session <= 3; ++session) {
        start(session, device(1));
        EXPECT_EQ(after(1s), kNothing);
        end(session);
    }
    locked = false;
    EXPECT_EQ(after(), missed(3, 1, false));
    start(4, kGuest);
    // next() isn't called between start and end, so the guest is never announced. The summary has
    // to wait until 8 seconds after the previous one: 7 aren't enough, 7 + 1 are.
    end(4);
    EXPECT_EQ(after(7s), kNothing);
    EXPECT_EQ(after(1s), missed(1, 0, true));
    EXPECT_EQ(after(1min), kNothing);

    start(5, device(1));
    after();
    end(5);
    locked = true;
    // This call closes the period although it returns nothing, so nothing is left to announce
    // after unlocking.
    EXPECT_EQ(after(8s), kNothing);
    locked = false;
    EXPECT_EQ(after(), kNothing) << "an outdated end isn't announced";
}

TEST_F(NotificationSchedulerTest, WithdrawnNoticeIsReconsidered) {
    start(1, device(1));
    const NoticeEvent notice = after().value();
    EXPECT_TRUE(is_still_valid(notice));
    locked = true;
    EXPECT_FALSE(is_still_valid(notice));
    plan.reschedule(notice, now);
    EXPECT_EQ(after(), kNothing);
    locked = false;
    EXPECT_EQ(after(), notice);

    end(1);
    EXPECT_FALSE(is_still_valid(notice));
    // There is no earlier notification to fall back on, so the ended connection moves to the
    // summary.
    plan.reschedule(notice, now);
    const NoticeEvent summary = after().value();
    EXPECT_EQ(summary, missed(1, 1, false));
    plan.reschedule(summary, now);
    EXPECT_EQ(after(), summary) << "at once";
    EXPECT_TRUE(plan.idle());
}

TEST_F(NotificationSchedulerTest, WithdrawnNoticeDoesntAffectEarlierOnes) {
    start(1, device(1));
    after();
    start(2, device(2));
    const NoticeEvent both = after().value();
    end(1);
    end(2);
    // Falls back to the notification about device 1. Its connection stays in the total of the
    // period and that of device 2 becomes a summary, so the 2 ended connections are split into 1
    // and 1.
    plan.reschedule(both, now);
    EXPECT_EQ(after(), missed(1, 1, false));
    EXPECT_EQ(after(8s), ended(1));
}

TEST_F(NotificationSchedulerTest, RefusedNoticesAreSummarizedAndRetried) {
    start(1, device(1));
    EXPECT_TRUE(plan.failed(after().value()));
    EXPECT_EQ(after(1min), kNothing);
    end(1);
    for (int attempt = 0; attempt < 3; ++attempt) {
        // The first summary has to wait for the end of the period; a refused one is due again at
        // once.
        const auto summary = after(attempt == 0 ? 8s : 0s);
        ASSERT_EQ(summary, missed(1, 1, false));
        EXPECT_TRUE(plan.failed(*summary));
    }
    // Three refusals were each followed by a retry. The fourth gives the summary up and leaves
    // nothing pending.
    EXPECT_FALSE(plan.failed(after().value()));
    EXPECT_TRUE(plan.idle());
}

}  // namespace
}  // namespace quillomar::host
