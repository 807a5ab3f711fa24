#include "app/core/session/remote_sessions.h"

#include <gtest/gtest.h>

#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"

namespace quillomar::app::testing {
namespace {

class RemoteSessionsTest : public ::testing::Test {
 protected:
    RemoteSession& open(std::int64_t session) {
        sessions.open_session_tab({.session = session, .label = "", .target = QString::number(session)});
        return remote.of(session);
    }
    /// Answers the session's next request for video frames with `updates`, and runs until `received` returns
    /// true. Other sessions receive empty answers.
    void show(RemoteSession& session, const bridge::VideoFrameResult& updates,
              const std::function<bool()>& received) {
        using Poll = call::session_receive_video_frame;
        session.set_shown(true);
        EXPECT_TRUE(wait_until([&] {
            const auto polls = library.calls<Poll>();
            for (; answered_polls < polls.size(); ++answered_polls) {
                const bool is_asked = std::get<0>(polls[answered_polls]) == session.session();
                library.answer<Poll>(is_asked ? updates : bridge::VideoFrameResult());
            }
            return received();
        }));
    }
    void receive_picture(RemoteSession& session, QSize size = {4, 2}) {
        show(session, {.frame = bridge::VideoFrame{.width = size.width(), .height = size.height()}},
             [&] { return session.frame_size() == size; });
    }
    void lose_screen(RemoteSession& session) {
        show(session,
             {.link_lost = bridge::SessionLinkLost{.code = "host_screen_unavailable", .message = ""}},
             [&] { return session.link.state() == SessionLinkState::Lost; });
    }
    void close(std::int64_t tab) {
        library.answer<call::session_disconnect>({});
        result(sessions.close_session_tab(tab));
    }

    std::size_t answered_polls = 0;
    FakeLibrary library;
    Navigator navigator;
    SessionRegistry sessions{library};
    TransmitResolutionStore transmit_resolution;
    RemoteSessions remote{library, navigator, sessions, transmit_resolution};
};

TEST_F(RemoteSessionsTest, KeepsOneSessionPerOpenTab) {
    RemoteSession& first = open(1);
    EXPECT_EQ(sessions.tabs().front().texture, first.texture());
    sessions.renew_session(1, 5);
    EXPECT_EQ(&remote.of(1), &first);
    EXPECT_EQ(first.session(), 5);

    bool gone = false;
    QObject::connect(&first, &QObject::destroyed, [&] { gone = true; });
    const auto closed = sessions.close_session_tab(1);
    EXPECT_TRUE(first.is_ending()) << "the session isn't polled while it ends";
    EXPECT_FALSE(gone);
    library.answer<call::session_disconnect>({});
    result(closed);
    EXPECT_TRUE(wait_until([&] { return gone; }));
}

TEST_F(RemoteSessionsTest, StaysInFullScreenUntilTheLastTabCloses) {
    open(1);
    EXPECT_TRUE(remote.full_view());
    open(2);
    EXPECT_TRUE(remote.full_view()) << "full screen stays on when switching tabs";
    close(1);
    EXPECT_TRUE(remote.full_view());
    close(2);
    EXPECT_FALSE(remote.full_view());

    RemoteSession& third = open(3);
    remote.set_full_view(false);
    receive_picture(third);
    sessions.renew_session(3, 4);
    receive_picture(third, {8, 4});
    EXPECT_FALSE(remote.full_view()) << "the user has left full screen";
}

TEST_F(RemoteSessionsTest, LeavesFullScreenIfASessionFailsBeforeItsFirstFrame) {
    lose_screen(open(1));
    EXPECT_FALSE(remote.full_view());

    RemoteSession& pictured = open(2);
    receive_picture(pictured);
    lose_screen(pictured);
    EXPECT_TRUE(remote.full_view()) << "the last frame remains visible";
}

TEST_F(RemoteSessionsTest, DoesntReconnectIfRemoteControlWasTurnedOff) {
    std::int64_t tab = 0;
    QObject::connect(&remote, &RemoteSessions::remote_control_turned_off, [&](std::int64_t id) { tab = id; });
    RemoteSession& session = open(1);
    show(session, {.link_lost = bridge::SessionLinkLost{.code = "remote_control_off", .message = ""}},
         [&] { return tab == 1; });
    EXPECT_FALSE(session.link.is_reconnecting());
}

TEST_F(RemoteSessionsTest, AcceptsResponsesWhileAllTabsClose) {
    open(1).display_resolution.request_display_resolution(std::nullopt);
    library.answer<call::session_set_display_resolution>({.error = {{{}, "invalid_session", ""}}});
    sessions.end_all();
    QCoreApplication::processEvents();
}

}  // namespace
}  // namespace quillomar::app::testing
