#include "app/ui/theme/glyphs.h"

#include <gtest/gtest.h>

#include <QImage>

namespace quillomar::app {
namespace {

template <typename Draw>
QImage drawn(QSize size, Draw draw) {
    QImage image(size, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    draw(painter);
    return image;
}

/// Returns the bounding rectangle of all pixels that have been drawn.
QRect drawn_bounds(const QImage& image) {
    QRect all;
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            if (qAlpha(image.pixel(x, y)) > 64) all |= QRect(x, y, 1, 1);
    return all;
}

TEST(GlyphsTest, LogosHaveTheRightSize) {
    struct Case {
        DeviceOs platform;
        int width;
        int height;
    };
    for (const auto& [platform, width, height] : {
             Case{DeviceOs::Windows, 80, 80},
             Case{DeviceOs::Other, 88, 80},
             Case{DeviceOs::MacOS, 77, 94},
             Case{DeviceOs::IOS, 75, 92},
             Case{DeviceOs::Linux, 61, 94},
             Case{DeviceOs::Android, 88, 52},
         }) {
        const QRect bounds = drawn_bounds(drawn({100, 100}, [&](QPainter& painter) {
            draw_platform_logo(painter, {0, 0, 100, 100}, platform, Qt::black);
        }));
        SCOPED_TRACE(static_cast<int>(platform));
        EXPECT_NEAR(bounds.width(), width, 1);
        EXPECT_NEAR(bounds.height(), height, 1);
        EXPECT_NEAR(bounds.center().x(), 50, 1);
        EXPECT_NEAR(bounds.center().y(), 50, 1);
    }
}

TEST(GlyphsTest, LogosAreCentredInAWideBox) {
    const QRect bounds = drawn_bounds(drawn({40, 20}, [](QPainter& painter) {
        draw_platform_logo(painter, {0, 0, 40, 20}, DeviceOs::Windows, Qt::black);
        draw_platform_logo(painter, {0, 0, 0, 20}, DeviceOs::Windows, Qt::black);
    }));
    EXPECT_EQ(bounds, QRect(12, 2, 16, 16));
}

TEST(GlyphsTest, LogosHaveTransparentHoles) {
    const QImage penguin = drawn({100, 100}, [](QPainter& painter) {
        draw_platform_logo(painter, {0, 0, 100, 100}, DeviceOs::Linux, Qt::black);
    });
    EXPECT_EQ(qAlpha(penguin.pixel(50, 70)), 0) << "the belly";
    EXPECT_EQ(qAlpha(penguin.pixel(50, 12)), 255) << "the forehead";
}

TEST(GlyphsTest, SlashedDotDiffersFromHollowDots) {
    const auto dot = [](MacStatusShape shape) {
        return drawn({20, 20},
                     [&](QPainter& painter) { draw_status_dot(painter, {0, 0, 20, 20}, {Qt::red, shape}); });
    };
    EXPECT_EQ(dot(MacStatusShape::Hollow), dot(MacStatusShape::Ring));
    EXPECT_EQ(qAlpha(dot(MacStatusShape::Hollow).pixel(10, 10)), 0);
    EXPECT_EQ(qAlpha(dot(MacStatusShape::Slash).pixel(10, 10)), 255);
    EXPECT_EQ(qAlpha(dot(MacStatusShape::Filled).pixel(10, 10)), 255);
    EXPECT_EQ(drawn_bounds(dot(MacStatusShape::Ring)), QRect(0, 0, 20, 20)) << "the ring touches its box";
}

}  // namespace
}  // namespace quillomar::app
