#include "app/ui/session/remote_video_view.h"

#include <gtest/gtest.h>

#include <QScreen>

#include "app/core/testing/fake_library.h"
#include "app/shell/video_textures.h"
#include "app/ui/testing/test_controls.h"

namespace quillomar::app::testing {
namespace {

constexpr int kWidth = 320, kHeight = 180;

/// Returns a video frame that is red on the left and blue on the right.
platform::PixelBuffer two_colours(int width = kWidth) {
    Bytes bgra;
    for (int i = 0; i < width * kHeight; ++i) {
        const bool red = i % width < width / 2;
        bgra.insert(bgra.end(), {std::uint8_t(red ? 0 : 255), 0, std::uint8_t(red ? 255 : 0), 255});
    }
    return {std::make_shared<const Bytes>(std::move(bgra)), std::uint32_t(width), kHeight};
}

class RemoteVideoViewTest : public ::testing::Test {
 protected:
    /// Does the same as the client library: delivers the video frame first, and then its description.
    void receive(const platform::PixelBuffer& picture) {
        zq_vtex_present(session.texture(), &picture);
        show({.frame = bridge::VideoFrame{.width = static_cast<int>(picture.width),
                                          .height = static_cast<int>(picture.height),
                                          .display_path = bridge::DisplayPathDto::Texture}});
    }
    void show(const bridge::VideoFrameResult& updates) {
        const auto polls = library.calls<call::session_receive_video_frame>().size();
        library.answer<call::session_receive_video_frame>(updates);
        wait_until([&] {
            return library.calls<call::session_receive_video_frame>().size() > polls || updates.link_lost;
        });
        page.process_pending_events();
    }
    QColor colour(int x, int y) { return view->grab().toImage().pixelColor(x, y); }
    void save_screenshot(const char* name) {
        if (const QString folder = qEnvironmentVariable("QUILLOMAR_PICTURES"); !folder.isEmpty())
            view->grab().save(QString("%1/session-%2.png").arg(folder, name));
    }

    FakeLibrary library;
    Navigator navigator;
    TransmitResolutionStore transmit_resolution;
    RemoteSession session{
        library, navigator, transmit_resolution, {.session = 7, .label = "Studio", .target = ""}, [] {
            return QPromise<bool>().future();
        }};
    RemoteVideoView* const view = new RemoteVideoView(session);
    TestControls page{{(view->setFixedSize(kWidth, kHeight + 60), view)}};
};

TEST_F(RemoteVideoViewTest, RequestsTheScreensSizeAndThenTheViewsSize) {
    const auto& resolution = session.adaptive_resolution();
    EXPECT_EQ(resolution.view_pixels(), view->screen()->size() * view->devicePixelRatioF());
    receive(two_colours());
    EXPECT_EQ(resolution.view_pixels(), view->size() * view->devicePixelRatioF());
}

TEST_F(RemoteVideoViewTest, PlacesTheNewestFrameByViewMode) {
    EXPECT_TRUE(session.is_shown());
    EXPECT_TRUE(view->hasFocus()) << "keys go to the remote computer immediately";
    const int width = view->width(), height = view->height();
    save_screenshot("waiting");
    const QColor background = colour(1, 1);

    receive(two_colours());
    EXPECT_EQ(colour(width / 2 - 2, height / 2), Qt::red);
    EXPECT_EQ(colour(width / 2 + 2, height / 2), Qt::blue);
    EXPECT_EQ(colour(width / 2, 1), background);
    EXPECT_EQ(view->placed_frame().size(), QSize(kWidth, kHeight));

    session.set_view_mode(RemoteViewMode::Stretch);
    page.process_pending_events();
    EXPECT_EQ(colour(1, 1), Qt::red);
    EXPECT_EQ(colour(width - 2, height - 2), Qt::blue);

    // A frame of a new size arrives before the session knows the size. It must not be shown yet.
    const auto wider = two_colours(2 * kWidth);
    zq_vtex_present(session.texture(), &wider);
    page.process_pending_events();
    EXPECT_EQ(colour(1, 1), Qt::red);
    EXPECT_EQ(view->placed_frame().size(), view->size());
    session.set_view_mode(RemoteViewMode::Original);
    receive(wider);
    EXPECT_EQ(view->placed_frame().size(), QSize(2 * kWidth, kHeight));
    EXPECT_EQ(colour(1, height / 2), Qt::red);
}

TEST_F(RemoteVideoViewTest, ThinLinesStayVisibleInASmallView) {
    for (const int times : {3, 7}) {
        const int apart = 10 * times, least_light = 255 / times / 2;
        const int width = times * kWidth - 20, height = width * kHeight / kWidth;
        Bytes bgra(std::size_t{4} * width * height, 0);
        for (int i = 0; i < width * height; ++i) {
            const int x = i % width, y = i / width;
            if (x % apart == 0 || x == width - 1 || y == height - 1) std::fill_n(&bgra[4 * i], 4, 255);
        }
        receive(
            {std::make_shared<const Bytes>(std::move(bgra)), std::uint32_t(width), std::uint32_t(height)});
        const QRect placed = view->placed_frame();
        const QImage shown = view->grab().toImage();
        const auto light = [&](int x, int y) { return qGray(shown.pixel(placed.topLeft() + QPoint(x, y))); };
        for (int line = apart; line < width - apart; line += apart) {
            const int x = line * placed.width() / width;
            EXPECT_GT(light(x - 1, 50) + light(x, 50) + light(x + 1, 50), least_light) << line;
        }
        EXPECT_GT(light(placed.width() - 1, 50), least_light) << "the right edge";
        EXPECT_GT(light(5, placed.height() - 1), least_light) << "the lower edge";
    }
}

TEST_F(RemoteVideoViewTest, DimsTheLastFrameWhileReconnecting) {
    receive(two_colours());
    const QColor before = colour(2, view->height() / 2);
    show({.link_lost = bridge::SessionLinkLost{.code = "downlink_silent", .message = ""}});
    EXPECT_TRUE(wait_until([&] { return session.link.state() == SessionLinkState::Reconnecting; }));
    page.process_pending_events();
    save_screenshot("reconnecting");
    const QColor after = colour(2, view->height() / 2);
    EXPECT_LT(after.red(), before.red());
    EXPECT_GT(after.red(), 2 * after.blue() + 50) << "the dimmed frame must remain visible";

    session.set_session(8);
    receive(two_colours());
    EXPECT_EQ(colour(2, view->height() / 2), before);
}

TEST_F(RemoteVideoViewTest, SkipsOldFramesAfterADisplaySizeChange) {
    receive(two_colours());
    const Instant announced = base::monotonic_now();
    bridge::DisplaySizeChanged change;
    change.width = 2 * kWidth;
    change.height = kHeight;
    show({.display_changed = change});
    receive({std::make_shared<const Bytes>(std::size_t{4} * kWidth * kHeight, 0), kWidth, kHeight});
    const QColor shown = colour(2, view->height() / 2);
    if (base::monotonic_now() - announced < 2s) {  // after that, frames of the old size are accepted again
        EXPECT_EQ(shown, Qt::red);
    }
    receive(two_colours(2 * kWidth));
    EXPECT_EQ(view->placed_frame().size(), QSize(kWidth, kHeight / 2));
    EXPECT_EQ(colour(2, view->height() / 2), Qt::red);
}

TEST_F(RemoteVideoViewTest, ReportsThatTheUserReturnedToTheWindow) {
    int times = 0;
    QObject::connect(&session, &RemoteSession::user_returned, &session, [&] { ++times; });
    QEvent activated(QEvent::WindowActivate);
    QCoreApplication::sendEvent(view->window(), &activated);
    EXPECT_EQ(times, 1);
}

TEST_F(RemoteVideoViewTest, ReportsItsVisibilityToTheSession) {
    view->hide();
    EXPECT_FALSE(session.is_shown());
    view->show();
    EXPECT_TRUE(session.is_shown());
}

}  // namespace
}  // namespace quillomar::app::testing
