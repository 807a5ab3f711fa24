#include "app/core/session/frame_placement.h"

#include <gtest/gtest.h>

namespace quillomar::app {
namespace {

TEST(FramePlacementTest, FitsStretchesOrKeepsTheSize) {
    const QSizeF view(960, 960);
    const QSize frame(1920, 1080);
    EXPECT_EQ(place_remote_frame(view, frame, RemoteViewMode::Fit), QRectF(0, 210, 960, 540));
    EXPECT_EQ(place_remote_frame(view, frame, RemoteViewMode::Stretch), QRectF(0, 0, 960, 960));
    EXPECT_EQ(place_remote_frame(view, frame, RemoteViewMode::Original), QRectF(-480, -60, 1920, 1080));
    EXPECT_TRUE(place_remote_frame(view, {}, RemoteViewMode::Stretch).isEmpty());
    EXPECT_TRUE(place_remote_frame({}, frame, RemoteViewMode::Fit).isEmpty());
}

TEST(FramePlacementTest, MapsPointsToRemotePixels) {
    const QRect placed(0, 210, 960, 540), remote(100, 50, 1920, 1080);
    const QSize frame(1920, 1080);
    const struct {
        const char* where;
        QPoint point, remote;
    } cases[] = {
        {"in the middle", {480, 480}, {1061, 591}},   {"next to the last pixel", {958, 748}, {2017, 1127}},
        {"the last pixel", {959, 749}, {2019, 1129}}, {"the first pixel", {0, 210}, {100, 50}},
        {"below the picture", {0, 900}, {100, 1129}}, {"above the picture", {480, 0}, {1061, 50}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(map_point_to_remote(placed, c.point, remote, frame), c.remote) << c.where;
    EXPECT_EQ(map_point_to_remote({}, {1, 1}, remote, frame), std::nullopt);
    EXPECT_EQ(map_point_to_remote(placed, {1, 1}, {}, frame), std::nullopt);
}

TEST(FramePlacementTest, ThePixelBelowThePointerIsExact) {
    const struct {
        const char* what;
        int length, count, frame;  ///< pixels of the picture, of the remote display and of the video
        int point, remote;
    } cases[] = {
        {"a display with an odd size, whose last column is repeated", 1366, 1365, 1366, 700, 700},
        {"such a display, near its end", 1366, 1365, 1366, 1363, 1363},
        {"its smaller video", 1280, 1365, 1280, 1270, 1355},
        {"a display with an odd size in points, of two pixels each", 1366, 683, 1366, 1361, 680},
        {"enlarged, the first view pixel of a remote one", 1920, 640, 640, 1500, 500},
        {"enlarged, the last view pixel of a remote one", 1920, 640, 640, 1502, 500},
        {"much smaller, next to the edge", 640, 1920, 1920, 1, 4},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(map_point_to_remote({0, 0, c.length, 9}, {c.point, 0}, {0, 0, c.count, 9}, {c.frame, 9}),
                  QPoint(c.remote, 0))
            << c.what;
    }
}

}  // namespace
}  // namespace quillomar::app
