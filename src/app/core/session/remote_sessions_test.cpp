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
    void receive_picture(RemoteSession& session) {
        session.set_shown(true);
        library.answer<call::session_receive_video_frame>(
            {.frame = bridge::VideoFrame{.width = 4, .height = 2}});
        EXPECT_TRUE(wait_until([&] { return session.frame().has_value(); }));
    }
    void close(std::int64_t tab) {
        library.answer<call::session_disconnect>({});
        result(sessions.close_session_tab(tab));
    }

    FakeLibrary library;
    Stage stage;
    SessionRegistry sessions{library};
    TransmitResolutionStore transmit_resolution;
    RemoteSessions remote{library, stage, sessions, transmit_resolution};
};

TEST_F(RemoteSessionsTest, EachTabHasOneForAsLongAsItIsOpen) {
    RemoteSession& first = open(1);
    EXPECT_EQ(sessions.tabs().front().texture, first.texture());
    sessions.renew_session(1, 5);
    EXPECT_EQ(&remote.of(1), &first);
    EXPECT_EQ(first.session(), 5);

    bool gone = false;
    QObject::connect(&first, &QObject::destroyed, [&] { gone = true; });
    const auto closed = sessions.close_session_tab(1);
    EXPECT_TRUE(first.is_ending()) << "its session isn't asked while it ends";
    EXPECT_FALSE(gone);
    library.answer<call::session_disconnect>({});
    result(closed);
    EXPECT_TRUE(wait_until([&] { return gone; }));
}

TEST_F(RemoteSessionsTest, TheFirstPictureFillsTheScreenUntilItsTabCloses) {
    receive_picture(open(1));
    EXPECT_TRUE(remote.full_view());
    open(2);
    EXPECT_TRUE(remote.full_view()) << "it stays on from tab to tab";
    close(1);
    EXPECT_TRUE(remote.full_view());
    close(2);
    EXPECT_FALSE(remote.full_view());

    RemoteSession& third = open(3);
    receive_picture(third);
    remote.set_full_view(false);
    sessions.renew_session(3, 4);
    library.answer<call::session_receive_video_frame>({.frame = bridge::VideoFrame{.width = 8, .height = 4}});
    EXPECT_TRUE(wait_until([&] { return third.frame_size() == QSize(8, 4); }));
    EXPECT_FALSE(remote.full_view()) << "who has left it isn't sent back";
}

}  // namespace
}  // namespace quillomar::app::testing
