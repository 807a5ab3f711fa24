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
    const QRectF placed(0, 210, 960, 540);
    const QRect remote(100, 50, 1920, 1080);
    EXPECT_EQ(map_point_to_remote(placed, {480, 480}, remote), QPointF(1060, 590));
    EXPECT_EQ(map_point_to_remote(placed, {960, 750}, remote), QPointF(2019, 1129)) << "the last pixel";
    EXPECT_EQ(map_point_to_remote(placed, {959, 749}, remote), QPointF(2019, 1129))
        << "a position inside the frame can be the last pixel, too";
    EXPECT_EQ(map_point_to_remote(placed, {958, 748}, remote), QPointF(2016, 1126));
    EXPECT_EQ(map_point_to_remote(placed, {-5, 0}, remote), QPointF(100, 50)) << "the nearest pixel";
    EXPECT_EQ(map_point_to_remote({}, {1, 1}, remote), std::nullopt);
    EXPECT_EQ(map_point_to_remote(placed, {1, 1}, {}), std::nullopt);
}

}  // namespace
}  // namespace quillomar::app
