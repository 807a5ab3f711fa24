#include "app/ui/controls/status.h"

#include <QEvent>
#include <QPainter>

#include "app/ui/theme/drawing.h"

namespace quillomar::app {

StatusDot::StatusDot(const char* name, MacStatusKind kind, int diameter) : kind_(kind) {
    setObjectName(name);
    setFixedSize(diameter, diameter);
}

void StatusDot::set_kind(MacStatusKind kind) {
    if (kind == kind_) return;
    kind_ = kind;
    update();
}

void StatusDot::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    draw_status_dot(painter, rect(), status_dot_style(kind_));
}

StatusStrip::StatusStrip(const char* name) {
    setObjectName(name);
    setFixedHeight(28);
}

void StatusStrip::set_items(std::vector<StatusStripItem> items) {
    items_ = std::move(items);
    update_accessible_name();
}

void StatusStrip::update_accessible_name() {
    QStringList texts;
    for (const StatusStripItem& item : items_) texts += item.text.to_string();
    setAccessibleName(texts.join(u" · "));
    update();
}

void StatusStrip::paintEvent(QPaintEvent*) {
    constexpr double kEdge = 12;
    constexpr double kDot = 6;
    constexpr double kDotGap = 5;
    constexpr double kGap = 8;
    const AppPalette& theme = app_palette();
    const QString between = QStringLiteral("·");
    const double between_width = text_width(between, kCaption);
    QPainter painter(this);
    painter.fillRect(rect(), is_dark() ? QColor(0x1B, 0x1B, 0x1D) : QColor(0xE3, 0xE3, 0xE5));
    painter.fillRect(QRectF(0, 0, width(), hairline(painter)), theme.separator);

    // If the texts don't all fit, each gets up to an equal share of the width.
    const double count = static_cast<double>(items_.size());
    const double others = count * (kDot + kDotGap) + (count - 1) * (2 * kGap + between_width);
    const double room = width() - 2 * kEdge - others;
    double texts_width = 0;
    for (const StatusStripItem& item : items_) texts_width += text_width(item.text.to_string(), kCaption);
    const double max_width = texts_width <= room ? room : std::max(0.0, room / count);

    double x = kEdge;
    for (const StatusStripItem& item : items_) {
        if (x > kEdge) {
            draw_text(painter, QRectF(x + kGap, 0, between_width, height()), between, kCaption,
                      theme.label_tertiary);
            x += kGap + between_width + kGap;
        }
        draw_status_dot(painter, {x, (height() - kDot) / 2, kDot, kDot}, status_dot_style(item.kind));
        x += kDot + kDotGap;
        const QString text = item.text.to_string();
        const double taken = std::min(text_width(text, kCaption), max_width);
        draw_text(painter, QRectF(x, 0, taken, height()), text, kCaption, theme.label_secondary);
        x += taken;
    }
}

void StatusStrip::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    if (event->type() == QEvent::LanguageChange) update_accessible_name();
}

}  // namespace quillomar::app
