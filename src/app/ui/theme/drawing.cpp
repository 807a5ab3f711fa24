#include "app/ui/theme/drawing.h"

#include <QFontMetricsF>
#include <QPixmapCache>
#include <QSvgRenderer>
#include <QTextLayout>
#include <cmath>

namespace quillomar::app {
namespace {

double pixels_per_point(const QPainter& painter) { return painter.device()->devicePixelRatioF(); }

/// Replaces each pixel by the average of its neighbours in the row.
void blur_rows(QImage& image, int radius) {
    const int width = image.width();
    const int count = 2 * radius + 1;
    std::vector<QRgb> row(static_cast<std::size_t>(width));
    for (int y = 0; y < image.height(); ++y) {
        auto* const pixels = reinterpret_cast<QRgb*>(image.scanLine(y));
        std::copy_n(pixels, width, row.begin());
        const auto at = [&](int x) { return row[static_cast<std::size_t>(std::clamp(x, 0, width - 1))]; };
        int alpha = 0, red = 0, green = 0, blue = 0;
        const auto count_in = [&](QRgb pixel, int sign) {
            alpha += sign * qAlpha(pixel);
            red += sign * qRed(pixel);
            green += sign * qGreen(pixel);
            blue += sign * qBlue(pixel);
        };
        for (int x = -radius; x <= radius; ++x) count_in(at(x), 1);
        for (int x = 0; x < width; ++x) {
            pixels[x] = qRgba(red / count, green / count, blue / count, alpha / count);
            count_in(at(x + radius + 1), 1);
            count_in(at(x - radius), -1);
        }
    }
}

/// Approximates a Gaussian blur by averaging three times in each direction.
QImage blurred(QImage image, int radius) {
    if (radius < 1) return image;
    for (int turn = 0; turn < 2; ++turn) {
        for (int pass = 0; pass < 3; ++pass) blur_rows(image, radius);
        image = image.transformed(QTransform(0, 1, 1, 0, 0, 0));
    }
    return image;
}

/// Returns how far a shadow extends beyond its box.
double shadow_extent(const Shadow& shadow) { return 1.5 * shadow.blur; }

QPixmap shadow_pixmap(double radius, const Shadow& shadow, double ratio) {
    const double edge = 2 * shadow_extent(shadow) + radius;
    const int side = static_cast<int>(std::ceil(2 * edge * ratio));
    QImage image(side, side, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.scale(ratio, ratio);
    const double inset = shadow_extent(shadow);
    draw_box(painter, QRectF(0, 0, side / ratio, side / ratio).adjusted(inset, inset, -inset, -inset), radius,
             shadow.colour);
    painter.end();
    return QPixmap::fromImage(blurred(std::move(image), qRound(shadow.blur * ratio / 2)));
}

struct WrappedText {
    QTextLayout layout;
    QString elided_line;  ///< text of the last line, if it had to be shortened
    int count = 0;
    double width = 0;
};

void wrap_text(WrappedText& lines, QString text, const TextStyle& type, double width, int max_lines) {
    text.replace(u'\n', QChar::LineSeparator);
    const QFontMetricsF metrics(font_for(type));
    lines.layout.setText(text);
    lines.layout.setFont(font_for(type));
    QTextOption option;
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    lines.layout.setTextOption(option);
    lines.layout.beginLayout();
    for (QTextLine line = lines.layout.createLine(); line.isValid(); line = lines.layout.createLine()) {
        line.setLineWidth(width);
        ++lines.count;
        const int end = line.textStart() + line.textLength();
        if (lines.count == max_lines && end < text.size()) {
            lines.elided_line = metrics.elidedText(
                text.mid(line.textStart()).replace(QChar::LineSeparator, u' '), Qt::ElideRight, width);
            lines.width = std::max(lines.width, metrics.horizontalAdvance(lines.elided_line));
            break;
        }
        lines.width = std::max(lines.width, line.naturalTextWidth());
    }
    lines.layout.endLayout();
}

}  // namespace

double hairline(const QPainter& painter) { return 1 / pixels_per_point(painter); }

void draw_box(QPainter& painter, const QRectF& box, double radius, const QColor& fill, const QColor& border,
              double border_width) {
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(fill);
    if (fill.alpha() > 0) painter.drawRoundedRect(box, radius, radius);
    if (border.alpha() > 0) {
        const double width = border_width > 0 ? border_width : hairline(painter);
        const double half = width / 2;
        painter.setPen(QPen(border, width));
        painter.setBrush(Qt::NoBrush);
        painter.drawRoundedRect(box.adjusted(half, half, -half, -half), radius - half, radius - half);
    }
    painter.restore();
}

void draw_tinted_box(QPainter& painter, const QRectF& box, double radius, const QColor& colour, double fill,
                     double edge) {
    draw_box(painter, box, radius, faded(colour, fill), faded(colour, edge), 1);
}

void draw_shadow(QPainter& painter, const QRectF& box, double radius, const Shadow& shadow) {
    constexpr double kSoft = 8;  // in softer shadows, a lower resolution is invisible
    const double ratio = shadow.blur < kSoft ? pixels_per_point(painter) : 1;
    const QString key =
        QString("shadow %1 %2 %3 %4").arg(radius).arg(shadow.blur).arg(shadow.colour.rgba()).arg(ratio);
    QPixmap picture;
    if (!QPixmapCache::find(key, &picture)) {
        picture = shadow_pixmap(radius, shadow, ratio);
        QPixmapCache::insert(key, picture);
    }
    // Draws the corners in their original size, and stretches the parts between them.
    const double out = shadow_extent(shadow);
    const QRectF outside = box.translated(0, shadow.offset_y).adjusted(-out, -out, out, out);
    const double edge = std::min({2 * out + radius, outside.width() / 2, outside.height() / 2});
    const double side = picture.width();
    const double cut = std::min(edge * ratio, side / 2 - 1);
    const double xs[] = {outside.left(), outside.left() + edge, outside.right() - edge, outside.right()};
    const double ys[] = {outside.top(), outside.top() + edge, outside.bottom() - edge, outside.bottom()};
    const double from[] = {0, cut, side - cut, side};
    painter.save();
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    for (int x = 0; x < 3; ++x)
        for (int y = 0; y < 3; ++y) {
            const QRectF part(QPointF(xs[x], ys[y]), QPointF(xs[x + 1], ys[y + 1]));
            if (part.isEmpty() || (x == 1 && y == 1)) continue;  // the box hides the middle
            painter.drawPixmap(part, picture,
                               QRectF(QPointF(from[x], from[y]), QPointF(from[x + 1], from[y + 1])));
        }
    painter.restore();
}

void draw_text(QPainter& painter, const QRectF& box, const QString& text, const TextStyle& type,
               const QColor& colour, Qt::Alignment alignment) {
    const QFontMetricsF metrics(font_for(type));
    QString shown = text;
    double width = metrics.horizontalAdvance(text);
    if (width > box.width() + 0.5) {
        shown = metrics.elidedText(text, Qt::ElideRight, box.width());
        width = metrics.horizontalAdvance(shown);
    }
    const double room = box.width() - width;
    const double x = alignment & Qt::AlignRight ? room : alignment & Qt::AlignHCenter ? room / 2 : 0;
    const double y = (box.height() + metrics.ascent() - metrics.descent()) / 2;
    painter.setFont(font_for(type));
    painter.setPen(colour);
    painter.drawText(QPointF(box.left() + x, std::round(box.top() + y)), shown);
}

double text_width(const QString& text, const TextStyle& type) {
    return QFontMetricsF(font_for(type)).horizontalAdvance(text);
}

void draw_paragraph(QPainter& painter, const QRectF& box, const QString& text, const TextStyle& type,
                    const QColor& colour, Qt::Alignment alignment, int max_lines) {
    WrappedText lines;
    wrap_text(lines, text, type, box.width(), max_lines);
    const double height = line_height(type);
    const QFontMetricsF metrics(font_for(type));
    const double baseline = (height + metrics.ascent() - metrics.descent()) / 2;
    painter.setFont(font_for(type));
    painter.setPen(colour);
    const double first =
        box.top() + (alignment & Qt::AlignVCenter ? (box.height() - lines.count * height) / 2 : 0);
    for (int i = 0; i < lines.count; ++i) {
        const QTextLine line = lines.layout.lineAt(i);
        const bool cut = i + 1 == lines.count && !lines.elided_line.isEmpty();
        const double room =
            box.width() - (cut ? metrics.horizontalAdvance(lines.elided_line) : line.naturalTextWidth());
        const double x = alignment & Qt::AlignRight ? room : alignment & Qt::AlignHCenter ? room / 2 : 0;
        const QPointF at(box.left() + x, std::round(first + i * height + baseline));
        if (cut)
            painter.drawText(at, lines.elided_line);
        else
            line.draw(&painter, at - QPointF(0, line.ascent()));
    }
}

QSizeF paragraph_size(const QString& text, const TextStyle& type, double width, int max_lines) {
    WrappedText lines;
    wrap_text(lines, text, type, width, max_lines);
    return {lines.width, static_cast<double>(lines.count * line_height(type))};
}

void draw_icon(QPainter& painter, const QRectF& box, const char* icon, double size, const QColor& colour) {
    const double ratio = pixels_per_point(painter);
    const QString key = QString("icon %1 %2 %3 %4").arg(icon).arg(size).arg(colour.rgba()).arg(ratio);
    QPixmap picture;
    if (!QPixmapCache::find(key, &picture)) {
        const int side = qRound(size * ratio);
        picture = QPixmap(side, side);
        picture.fill(Qt::transparent);
        QPainter drawing(&picture);
        QSvgRenderer(QString(":/icons/%1.svg").arg(icon)).render(&drawing);
        drawing.setCompositionMode(QPainter::CompositionMode_SourceIn);
        drawing.fillRect(picture.rect(), colour);
        drawing.end();
        picture.setDevicePixelRatio(ratio);
        QPixmapCache::insert(key, picture);
    }
    const QPointF at = box.center() - QPointF(size / 2, size / 2);
    painter.drawPixmap(QPointF(std::round(at.x() * ratio) / ratio, std::round(at.y() * ratio) / ratio),
                       picture);
}

QPixmap app_logo_pixmap(int side) {
    const auto cached = [](const QString& key, const auto& make) {
        QPixmap picture;
        if (QPixmapCache::find(key, &picture)) return picture;
        picture = make();
        QPixmapCache::insert(key, picture);
        return picture;
    };
    return cached(QString("brand %1").arg(side), [&] {
        const QPixmap whole = cached("brand", [] { return QPixmap(":/app_icon_512.png"); });
        return whole.scaled(side, side, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    });
}

QPixmap blurred(const QPixmap& picture, double sigma) {
    // A strong blur can be computed on a small copy of the picture without a visible difference.
    constexpr int kShrink = 6;
    const double ratio = picture.devicePixelRatioF();
    const QSize small = (picture.size() / kShrink).expandedTo({1, 1});
    QImage image = picture.toImage()
                       .convertToFormat(QImage::Format_ARGB32_Premultiplied)
                       .scaled(small, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    image = blurred(std::move(image), qRound(sigma * ratio / kShrink));
    QPixmap result =
        QPixmap::fromImage(image.scaled(picture.size(), Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
    result.setDevicePixelRatio(ratio);
    return result;
}

}  // namespace quillomar::app
