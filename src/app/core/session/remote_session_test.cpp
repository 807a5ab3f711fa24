#include "app/core/session/remote_session.h"

#include <gtest/gtest.h>

#include <atomic>

#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"
#include "app/shell/video_textures.h"

namespace quillomar::app::testing {
namespace {

using State = SessionLinkState;
using Poll = call::session_receive_video_frame;

class RemoteSessionTest : public ::testing::Test {
 protected:
    RemoteSessionTest() {
        set_language(Language::English);
        session.set_shown(true);
    }

    static bridge::VideoFrameResult frame(int width = 4, int height = 2) {
        return {.frame = bridge::VideoFrame{
                    .width = width, .height = height, .display_path = bridge::DisplayPathDto::Texture}};
    }
    static bridge::VideoFrameResult lost(const std::string& code, const std::string& message = "") {
        return {.link_lost =
                    bridge::SessionLinkLost{.code = code, .downlink_idle_ms = 0, .message = message}};
    }
    bool reaches(State state) {
        return wait_until([&] { return session.link.state() == state; });
    }
    /// Returns the texture, and the session that it was last attached to.
    std::pair<std::int64_t, std::int64_t> attached() const {
        const auto [number, texture] = library.calls<call::session_attach_display_texture>().back();
        return {texture, number};
    }
    QString status() const { return session.link.status_text().to_string(); }

    FakeLibrary library;
    Navigator navigator;
    TransmitResolutionStore transmit_resolution;
    int reconnects = 0;
    QPromise<bool> reconnected;
    RemoteSession session{
        library, navigator, transmit_resolution, {.session = 7, .label = "Studio", .target = ""}, [this] {
            ++reconnects;
            return reconnected.future();
        }};
};

TEST_F(RemoteSessionTest, IsConnectedAfterTheFirstVideoFrame) {
    EXPECT_EQ(status(), "Connecting");
    EXPECT_EQ(attached(), std::pair(session.texture(), std::int64_t{7}));

    int first = 0;
    QObject::connect(&session, &RemoteSession::first_frame_available, &session, [&] { ++first; });
    library.answer<Poll>({.error = bridge::ConnectErrorInfo{{}, "host_version", "not yet"}});
    EXPECT_TRUE(reaches(State::Fault));
    EXPECT_EQ(status(), "Frame error: not yet");
    library.answer<Poll>(frame());
    EXPECT_TRUE(reaches(State::Connected));
    EXPECT_EQ(session.frame_size(), QSize(4, 2));
    EXPECT_EQ(session.display_path().kind, DisplayPathKind::Texture);

    library.answer<Poll>(frame(8, 4));
    EXPECT_TRUE(wait_until([&] { return session.frame_size() == QSize(8, 4); }));
    EXPECT_EQ(first, 1);
}

TEST_F(RemoteSessionTest, ReconnectsWhenTheLinkIsLost) {
    library.answer<Poll>(frame());
    EXPECT_TRUE(reaches(State::Connected));
    library.answer<Poll>(lost("downlink_silent"));
    EXPECT_TRUE(reaches(State::Reconnecting));
    EXPECT_EQ(status(), "Reconnecting…");
    EXPECT_EQ(reconnects, 1);
    EXPECT_EQ(session.frame_size(), QSize(4, 2)) << "the last frame remains visible";

    int renewed = 0;
    QObject::connect(&session, &RemoteSession::renewed, &session, [&] { ++renewed; });
    session.set_session(8);
    EXPECT_EQ(renewed, 1);
    EXPECT_EQ(attached(), std::pair(session.texture(), std::int64_t{8}));
    EXPECT_EQ(session.link.state(), State::Reconnecting) << "until the first video frame arrives";
    library.answer<Poll>(frame());
    EXPECT_TRUE(reaches(State::Connected));
    EXPECT_EQ(std::get<0>(library.calls<Poll>().back()), 8);

    reconnected.start();
    reconnected.addResult(true);
    reconnected.finish();
    QCoreApplication::processEvents();
    EXPECT_EQ(session.link.state(), State::Connected);
}

TEST_F(RemoteSessionTest, ReportsThatTheReconnectLimitIsReached) {
    library.answer<Poll>({.error = bridge::ConnectErrorInfo{{}, "invalid_session", ""}});
    EXPECT_TRUE(reaches(State::Reconnecting));
    reconnected.start();
    reconnected.addResult(false);
    reconnected.finish();
    EXPECT_TRUE(reaches(State::Lost));
    EXPECT_TRUE(status().startsWith("Disconnected. Reconnected automatically 3 times in 5 min"));
    EXPECT_EQ(reconnects, 1);
}

TEST_F(RemoteSessionTest, HiddenSessionReconnectsWhenItIsShown) {
    session.set_shown(false);
    library.answer<Poll>(lost("transport_closed"));
    EXPECT_TRUE(reaches(State::Lost));
    EXPECT_EQ(status(), "Disconnected");
    EXPECT_EQ(reconnects, 0);
    session.set_shown(true);
    EXPECT_EQ(session.link.state(), State::Reconnecting);
    EXPECT_EQ(reconnects, 1);
}

TEST_F(RemoteSessionTest, DoesntReconnectIfTheHostsScreenIsUnavailable) {
    const struct {
        const char* message;
        const char* text;
    } cases[] = {
        {"code=7 host_screen_unavailable kind=secure_desktop", "The remote computer's screen is locked"},
        {"code=7 host_screen_unavailable kind=permission_denied", "The remote computer has not granted"},
        {"code=7 host_screen_unavailable", "The remote computer could not capture"},
    };
    std::int64_t number = 7;
    for (const auto& [message, text] : cases) {
        library.answer<Poll>(lost("host_screen_unavailable", message));
        EXPECT_TRUE(reaches(State::Lost));
        EXPECT_TRUE(status().startsWith(text)) << status().toStdString();
        ASSERT_TRUE(navigator.notice());
        EXPECT_EQ(navigator.notice()->text.to_string(), status());
        session.set_session(++number);
        library.answer<Poll>(frame());
        EXPECT_TRUE(reaches(State::Connected));
    }
    EXPECT_EQ(reconnects, 0);
}

TEST_F(RemoteSessionTest, RequestsSmallVideoFramesWhileHidden) {
    session.update_view_size({1600, 900}, 1);
    EXPECT_EQ(session.max_dimension(), 1600);
    library.answer_always<call::session_apply_video_options>({});
    const auto requests = [&](int dimension) {
        return wait_until([&] {
            const auto calls = library.calls<call::session_apply_video_options>();
            return !calls.empty() && std::get<1>(calls.back()).max_long_edge == dimension;
        });
    };
    EXPECT_TRUE(requests(1600));
    session.background_delay = std::chrono::milliseconds(1);
    session.set_shown(false);
    EXPECT_TRUE(requests(480));
    session.set_shown(true);
    EXPECT_TRUE(requests(1600));
    const auto calls = library.calls<call::session_set_visible>();
    EXPECT_EQ(std::get<1>(calls.at(calls.size() - 2)), false);
    EXPECT_EQ(std::get<1>(calls.back()), true);
}

TEST_F(RemoteSessionTest, DetectsADeadLinkAfterALongAbsence) {
    const auto come_back = [&](std::optional<std::int64_t> last_heard_ms) {
        bridge::VideoReceiveStats stats;
        stats.last_heard_ms = last_heard_ms;
        library.answer_always<call::session_stats>(stats);
        const auto calls = library.calls<call::session_stats>().size();
        session.set_away(true);
        session.set_away(false);
        EXPECT_TRUE(wait_until([&] { return library.calls<call::session_stats>().size() > calls; }));
        QCoreApplication::processEvents();
    };
    session.link.timeouts = {.long_absence = std::chrono::milliseconds(0),
                             .resume_check = std::chrono::milliseconds(20)};
    come_back(10);
    EXPECT_EQ(reconnects, 0) << "the link works, only the remote screen doesn't change";
    come_back(30'000);
    EXPECT_TRUE(wait_until([&] { return reconnects == 1; }));

    library.answer<Poll>(frame());
    EXPECT_TRUE(reaches(State::Connected));
    QCoreApplication::processEvents();
    const auto polls = library.calls<Poll>().size();
    reconnected.start();
    reconnected.addResult(false);
    reconnected.finish();
    EXPECT_TRUE(wait_until([&] { return library.calls<Poll>().size() > polls; }))
        << "the session may still work";
}

TEST_F(RemoteSessionTest, StopsPollingWhenTheTabCloses) {
    EXPECT_TRUE(wait_until([&] { return !library.calls<Poll>().empty(); }));
    session.end();
    library.answer<Poll>(lost("remote_closed"));
    QCoreApplication::processEvents();
    EXPECT_EQ(reconnects, 0);
    EXPECT_EQ(library.calls<Poll>().size(), 1U);
}

/// Lends a frame of session 7 whose rows are padded.
struct Lending : FakeLibrary {
    static inline Bytes pixels{1, 1, 1, 1, 2, 2, 2, 2, 9, 9, 9, 9, 3, 3, 3, 3, 4, 4, 4, 4, 9, 9, 9, 9};
    static inline LentFrameInfo info{};
    static inline std::atomic<int> loans = 0, on_loan = 0;

    FrameLending frame_lending() override {
        return {.acquire =
                    [](std::int64_t, LentFrameInfo* frame) {
                        *frame = info;
                        ++on_loan;
                        ++loans;
                        return std::int32_t{kLoanDone};
                    },
                .release =
                    [](std::int64_t, std::uint64_t) {
                        --on_loan;
                        return std::int32_t{kLoanDone};
                    }};
    }
};

TEST(LentFramesTest, AreCopiedIfTheLibraryCantFillTheTexture) {
    Lending library;
    Navigator navigator;
    TransmitResolutionStore transmit_resolution;
    RemoteSession session(library, navigator, transmit_resolution, {.session = 7, .label = "", .target = ""},
                          nullptr);
    const LentFrameInfo good{.data = Lending::pixels.data(),
                             .length = 24,
                             .width = 2,
                             .height = 2,
                             .stride = 12,
                             .reserved = 0,
                             .sequence = 1,
                             .lease_key = 5};
    session.set_shown(true);
    int loans = Lending::loans;
    const auto send = [&] {
        library.answer<Poll>({.frame = bridge::VideoFrame{.width = 2,
                                                          .height = 2,
                                                          .slot_frame_id = 1,
                                                          .display_path = bridge::DisplayPathDto::FrameSlot,
                                                          .route_note = "no texture"}});
        ++loans;
        EXPECT_TRUE(wait_until([&] { return Lending::loans == loans && Lending::on_loan == 0; }));
    };
    Lending::info = good;
    Lending::info.length = 25;
    send();
    EXPECT_EQ(shell::take_newest(session.texture()).bgra, nullptr) << "the length doesn't match the size";

    Lending::info = good;
    send();
    EXPECT_TRUE(wait_until([&] { return shell::take_newest(session.texture()).bgra != nullptr; }));
    EXPECT_EQ(*shell::take_newest(session.texture()).bgra,
              (Bytes{1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 4, 4, 4, 4}));
    EXPECT_EQ(session.display_path().kind, DisplayPathKind::SharedBuffer);
    EXPECT_EQ(session.display_path().error, "no texture");
}

}  // namespace
}  // namespace quillomar::app::testing
