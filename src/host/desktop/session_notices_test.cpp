#include "host/desktop/session_notices.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/testing/environment.h"
#include "base/testing/eventually.h"

namespace quillomar::host {
namespace {

/// A desktop that runs a shell command as its notification helper.
struct NoticeHelpers {
    base::Channel<std::string> titles;
    base::Guarded<std::string> command{"echo shown"};
    std::atomic<bool> locked = false;
    testing::ScopedEnvironment environment;

    NoticeHelpers() { environment.set("LANGUAGE", "en"); }
    NoticeDesktop desktop() {
        return {.post = [this](const NoticeTexts& texts) -> std::expected<base::ChildProcess, std::string> {
                    const std::string helper = command.get();
                    titles.send(std::string(texts.title));
                    if (helper.empty()) return fail(std::string("no helper"));
                    return base::ChildProcess::start({"sh", "-c", helper}, {.pipe_output = true}).value();
                },
                .screen_locked = [this] { return locked.load(); }};
    }
    std::optional<std::string> next_title() {
        return titles.recv_until(base::monotonic_now() + testing::kTimeout);
    }
};

TEST(SessionNotices, AreShownByAHelperAndLogged) {
    NoticeHelpers helpers;
    ::testing::internal::CaptureStderr();
    {
        SessionNotices notices(helpers.desktop());
        const auto session = notices.announce_session(std::nullopt);
        EXPECT_EQ(helpers.next_title(), "Being remotely controlled");
        session->sent(base::monotonic_now());
        EXPECT_EQ(helpers.next_title(), "Being remotely controlled — sound is being sent");
    }
    EXPECT_THAT(
        ::testing::internal::GetCapturedStderr(),
        ::testing::StartsWith("[notice] Started { audio: false, account_devices: 0, password_channel: true "
                              "}: helper exited exit status: 0: shown\n"));
}

TEST(SessionNotices, RemainDueWhileTheScreenIsLocked) {
    NoticeHelpers helpers;
    ::testing::internal::CaptureStderr();
    {
        SessionNotices notices(helpers.desktop());
        EXPECT_TRUE(notices.idle());
        helpers.locked = true;
        notices.announce_session(std::nullopt).reset();
        for (const Instant end = base::monotonic_now() + 100ms; base::monotonic_now() < end;) {
            ASSERT_FALSE(notices.idle());
        }
        helpers.locked = false;
        EXPECT_EQ(helpers.next_title(), "A remote connection just took place (ended)");
        EXPECT_TRUE(testing::eventually("no notices are pending", [&] { return notices.idle(); }));
    }
    ::testing::internal::GetCapturedStderr();
}

TEST(SessionNotices, AreWithdrawnWhenNoLongerTrue) {
    NoticeHelpers helpers;
    helpers.command.set("exec sleep 60");
    ::testing::internal::CaptureStderr();
    {
        SessionNotices notices(helpers.desktop());
        auto session = notices.announce_session(crypto::Ed25519PublicKey{1});
        EXPECT_EQ(helpers.next_title(), "Being remotely controlled");
        helpers.command.set("");
        session.reset();
        EXPECT_EQ(helpers.next_title(), "A remote connection just took place (ended)");
        for (int retry = 0; retry < NotificationScheduler::kRetries; ++retry)
            EXPECT_TRUE(helpers.next_title());
    }
    const std::string log = ::testing::internal::GetCapturedStderr();
    EXPECT_THAT(log, ::testing::HasSubstr("[notice] withdrew Started { audio: false, account_devices: 1, "
                                          "password_channel: false }: no longer true\n"));
    EXPECT_THAT(log, ::testing::HasSubstr("password_channel: false }: no helper\n[notice] balloon failed: no "
                                          "fallback on macOS\n"));
    EXPECT_THAT(log, ::testing::EndsWith("[notice] summary of 1 connection(s) could not be delivered after 3 "
                                         "retries; only in this log\n"));
}

}  // namespace
}  // namespace quillomar::host
