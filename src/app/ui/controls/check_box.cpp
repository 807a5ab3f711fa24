#include "app/ui/controls/check_box.h"

#include <cmath>

#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr double kGap = 6;

}  // namespace

CheckBox::CheckBox(const char* name, LocalizedText text) : ClickableWidget(name, std::move(text)) {
    setCheckable(true);
}

QSize CheckBox::sizeHint() const {
    return {static_cast<int>(std::ceil(kTickBox + kGap + text_width(text(), kSmall))) + 2, 22};
}

void CheckBox::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setOpacity(isEnabled() ? 1 : 0.4);
    draw_tick_box(painter, {0, (height() - kTickBox) / 2}, isChecked());
    const double left = kTickBox + kGap;
    draw_text(painter, QRectF(left, 0, width() - left, height()), text(), kSmall,
              app_palette().label_primary);
}

void draw_tick_box(QPainter& painter, QPointF corner, bool on) {
    constexpr double kRadius = 3;
    const AppPalette& theme = app_palette();
    const QRectF box(corner, QSizeF(kTickBox, kTickBox));
    draw_box(painter, box, kRadius, on ? theme.accent : theme.control_fill,
             on ? QColor(Qt::transparent) : theme.label_quaternary, 1);
    if (on) draw_icon(painter, box, "check2", 12, Qt::white);
}

}  // namespace quillomar::app
