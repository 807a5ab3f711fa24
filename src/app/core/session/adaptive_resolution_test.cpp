#include "app/core/session/adaptive_resolution.h"

#include <gtest/gtest.h>

#include "app/core/testing/result.h"

namespace quillomar::app::testing {
namespace {

using enum TransmitResolutionMode;

TEST(AdaptiveResolutionTest, FirstFrameHasTheSizeOfTheView) {
    for (const auto& [view, pixel_ratio] :
         {std::pair(QSizeF(1601, 900), 1), {{960, 500}, 2}, {{500, 901}, 1}}) {
        AdaptiveResolution resolution(Auto);
        resolution.update_view_size(view, pixel_ratio);
        const QSize first = first_picture_size(view, pixel_ratio).toSize();
        EXPECT_EQ(std::max(first.width(), first.height()), resolution.max_dimension());
    }
}

TEST(AdaptiveResolutionTest, FollowsTheViewAndTheRemoteDisplay) {
    AdaptiveResolution resolution(Auto);
    EXPECT_EQ(resolution.max_dimension(), 7680);
    resolution.update_view_size({960, 500}, 2);
    EXPECT_EQ(resolution.max_dimension(), 1920) << "the first size applies immediately";
    EXPECT_EQ(resolution.view_pixels(), QSize(1920, 1000));

    // After that, it follows sizes that last. Small changes don't justify restarting the stream.
    resolution.settle_time = std::chrono::milliseconds(1);
    const auto becomes = [&](int dimension) {
        EXPECT_TRUE(wait_until([&] { return resolution.max_dimension() == dimension; })) << dimension;
    };
    resolution.update_view_size({1005, 500}, 2);
    resolution.update_view_size({1010, 500}, 2);
    becomes(2020);
    resolution.update_view_size({800, 500}, 1);
    becomes(1280);
    resolution.update_view_size({4000, 500}, 1);
    becomes(4000);
    resolution.set_host_pixel_limit(300);
    resolution.update_view_size({3000, 500}, 1);
    becomes(360);

    resolution.set_mode(Native);
    EXPECT_EQ(resolution.max_dimension(), 7680);
    resolution.set_host_pixel_limit(std::nullopt);
    resolution.set_mode(Auto);
    EXPECT_EQ(resolution.max_dimension(), 3000);
}

TEST(AdaptiveResolutionTest, IgnoresSmallChanges) {
    AdaptiveResolution resolution(Auto);
    resolution.update_view_size({1920, 1000}, 1);
    resolution.settle_time = std::chrono::milliseconds(0);
    int changes = 0;
    QObject::connect(&resolution, &AdaptiveResolution::changed, [&] { ++changes; });
    resolution.update_view_size({2000, 1000}, 1);
    QThread::msleep(5);
    QCoreApplication::processEvents();
    EXPECT_EQ(changes, 0);
    EXPECT_EQ(resolution.max_dimension(), 1920);
}

TEST(MaxDimensionTest, IsEven) {
    EXPECT_EQ(max_dimension_for({1279, 700}, 1), 1280);
    EXPECT_EQ(max_dimension_for({700, 1280.5}, 1.25), 1602);
    EXPECT_EQ(max_dimension_for({0, 0}, 1), std::nullopt);
    EXPECT_EQ(max_dimension_for({100, 100}, std::numeric_limits<double>::infinity()), std::nullopt);
}

}  // namespace
}  // namespace quillomar::app::testing
