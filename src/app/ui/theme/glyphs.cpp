#include "app/ui/theme/glyphs.h"

#include <array>
#include <cmath>
#include <span>

#include "app/ui/theme/palette.h"

namespace quillomar::app {
namespace {

QPainterPath ellipse(double left, double top, double right, double bottom) {
    QPainterPath path;
    path.addEllipse(QRectF(QPointF(left, top), QPointF(right, bottom)));
    return path;
}

QPainterPath rounded(double left, double top, double right, double bottom, double radius) {
    QPainterPath path;
    path.addRoundedRect(QRectF(QPointF(left, top), QPointF(right, bottom)), radius, radius);
    return path;
}

QPainterPath monitor() {
    QPainterPath foot;
    foot.addRect(44, 70, 12, 16);
    return rounded(0, 4, 100, 70, 8)
        .subtracted(rounded(9, 13, 91, 61, 3))
        .united(foot)
        .united(rounded(28, 86, 72, 95, 4.5));
}

QPainterPath panes() {
    constexpr double kSide = 11.377;
    constexpr double kSecond = 12.623;
    QPainterPath path;
    for (const double x : {0.0, kSecond})
        for (const double y : {0.0, kSecond}) path.addRect(x, y, kSide, kSide);
    return path;
}

QPainterPath penguin() {
    QPainterPath body(QPointF(50, 30));
    body.cubicTo(70, 30, 80, 48, 80, 66);
    body.cubicTo(80, 84, 68, 94, 50, 94);
    body.cubicTo(32, 94, 20, 84, 20, 66);
    body.cubicTo(20, 48, 30, 30, 50, 30);

    QPainterPath inside;
    inside.addEllipse(QPointF(43, 22), 3.6, 3.6);
    inside.addEllipse(QPointF(57, 22), 3.6, 3.6);
    inside.addPolygon(QPolygonF({{43, 30}, {57, 30}, {50, 39}, {43, 30}}));
    inside.addEllipse(QRectF(QPointF(34, 52), QPointF(66, 88)));

    return ellipse(30, 6, 70, 46)
        .united(body)
        .united(ellipse(20, 88, 46, 99))
        .united(ellipse(54, 88, 80, 99))
        .subtracted(inside);
}

QPainterPath antenna(QPointF from, QPointF to) {
    constexpr double kWidth = 4.4;
    const QPointF direction = to - from;
    QTransform placed;
    placed.translate(from.x(), from.y());
    placed.rotateRadians(std::atan2(direction.y(), direction.x()) - M_PI / 2);
    return placed.map(
        rounded(-kWidth / 2, 0, kWidth / 2, std::hypot(direction.x(), direction.y()), kWidth / 2));
}

QPainterPath robot() {
    QPainterPath head(QPointF(0, 59));
    head.arcTo(QRectF(0, 9, 100, 100), 180, -180);
    head.closeSubpath();
    return head.united(antenna({20, 22}, {9, 0}))
        .united(antenna({80, 22}, {91, 0}))
        .subtracted(ellipse(26, 33, 36, 43))
        .subtracted(ellipse(64, 33, 74, 43));
}

QPainterPath apple() {
    // Two control points and the end point, relative to the end of the previous curve.
    using Curve = std::array<double, 6>;
    constexpr Curve kBody[] = {
        {-0.948, 0, -2.415, -1.078, -3.96, -1.04},       {-2.04, 0.027, -3.91, 1.183, -4.961, 3.014},
        {-2.117, 3.675, -0.546, 9.103, 1.519, 12.09},    {1.013, 1.454, 2.208, 3.09, 3.792, 3.039},
        {1.52, -0.065, 2.09, -0.987, 3.935, -0.987},     {1.831, 0, 2.35, 0.987, 3.96, 0.948},
        {1.637, -0.026, 2.676, -1.48, 3.676, -2.948},    {1.156, -1.688, 1.636, -3.325, 1.662, -3.415},
        {-0.039, -0.013, -3.182, -1.221, -3.22, -4.857}, {-0.026, -3.04, 2.48, -4.494, 2.597, -4.559},
        {-1.429, -2.09, -3.623, -2.324, -4.39, -2.376},  {-2, -0.156, -3.675, 1.09, -4.61, 1.09},
    };
    constexpr Curve kLeaf[] = {
        {0.843, -1.012, 1.4, -2.427, 1.245, -3.83},
        {-1.207, 0.052, -2.662, 0.805, -3.532, 1.818},
        {-0.78, 0.896, -1.454, 2.338, -1.273, 3.714},
        {1.338, 0.104, 2.715, -0.688, 3.559, -1.701},
    };
    QPainterPath path;
    const auto add = [&](QPointF start, std::span<const Curve> curves) {
        path.moveTo(start);
        for (const auto& [x1, y1, x2, y2, x, y] : curves) {
            const QPointF here = path.currentPosition();
            path.cubicTo(here + QPointF(x1, y1), here + QPointF(x2, y2), here + QPointF(x, y));
        }
        path.closeSubpath();
    };
    add({12.152, 6.896}, kBody);
    add({15.53, 3.83}, kLeaf);
    return path;
}

/// Returns the part of its square that a logo fills.
double logo_share(DeviceOs platform) {
    switch (platform) {
        case DeviceOs::MacOS:
        case DeviceOs::Linux: return 0.94;
        case DeviceOs::IOS: return 0.92;
        case DeviceOs::Windows: return 0.8;
        default: return 0.88;
    }
}

}  // namespace

StatusDotStyle status_dot_style(MacStatusKind kind) {
    const AppPalette& theme = app_palette();
    switch (kind) {
        case MacStatusKind::Ok: return {theme.success, MacStatusShape::Filled};
        case MacStatusKind::Warn: return {theme.warning, MacStatusShape::Filled};
        case MacStatusKind::Error: return {theme.danger, MacStatusShape::Filled};
        case MacStatusKind::Off: return {theme.neutral, MacStatusShape::Slash};
        case MacStatusKind::Pending: return {theme.accent, MacStatusShape::Ring};
        case MacStatusKind::Disabled: break;
    }
    return {theme.label_tertiary, MacStatusShape::Hollow};
}

void draw_status_dot(QPainter& painter, const QRectF& box, const StatusDotStyle& style) {
    if (box.width() <= 0) return;
    const QPointF centre = box.center();
    const double radius = box.width() / 2;
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    if (style.shape == MacStatusShape::Filled) {
        painter.setPen(Qt::NoPen);
        painter.setBrush(style.colour);
        painter.drawEllipse(centre, radius, radius);
    } else {
        const double stroke = 0.22 * box.width();
        painter.setPen(QPen(style.colour, stroke, Qt::SolidLine, Qt::FlatCap));
        painter.setBrush(Qt::NoBrush);
        painter.drawEllipse(centre, radius - stroke / 2, radius - stroke / 2);
        const QPointF corner(0.62 * radius, -0.62 * radius);
        if (style.shape == MacStatusShape::Slash) painter.drawLine(centre - corner, centre + corner);
    }
    painter.restore();
}

QPainterPath platform_logo_path(DeviceOs platform) {
    // Cached, because it takes longer to combine the paths than to draw them.
    static const QPainterPath paths[] = {apple(), panes(), penguin(), robot(), monitor()};
    switch (platform) {
        case DeviceOs::MacOS:
        case DeviceOs::IOS: return paths[0];
        case DeviceOs::Windows: return paths[1];
        case DeviceOs::Linux: return paths[2];
        case DeviceOs::Android: return paths[3];
        case DeviceOs::All:
        case DeviceOs::Other: break;
    }
    return paths[4];
}

QPainterPath fit_path_to_square(const QPainterPath& path, double side, double share) {
    const QRectF bounds = path.boundingRect();
    if (bounds.isEmpty()) return path;
    const double scale = share * side / std::max(bounds.width(), bounds.height());
    QTransform placed;
    placed.translate(side / 2, side / 2);
    placed.scale(scale, scale);
    placed.translate(-bounds.center().x(), -bounds.center().y());
    return placed.map(path);
}

void draw_platform_logo(QPainter& painter, const QRectF& box, DeviceOs platform, const QColor& colour) {
    const double side = std::min(box.width(), box.height());
    if (side <= 0) return;
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.translate(box.center() - QPointF(side / 2, side / 2));
    painter.fillPath(fit_path_to_square(platform_logo_path(platform), side, logo_share(platform)), colour);
    painter.restore();
}

void draw_popover_arrow(QPainter& painter, const QRectF& box, bool up, const QColor& fill,
                        const QColor& outline) {
    const double base = up ? box.bottom() : box.top();
    const double tip = up ? box.top() : box.bottom();
    const QPolygonF sides({{box.left(), base}, {box.center().x(), tip}, {box.right(), base}});
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(fill);
    painter.drawPolygon(sides);
    painter.setPen(QPen(outline, 0.5));
    painter.drawPolyline(sides);
    painter.restore();
}

}  // namespace quillomar::app
