#include "app/ui/controls/icon_button.h"

#include <QPainter>

#include "app/ui/controls/tooltip.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {

IconButton::IconButton(const char* name, const char* icon, LocalizedText text, bool destructive)
    : ClickableWidget(name, std::move(text), kControlRadius, 2), icon_(icon), destructive_(destructive) {
    set_tooltip(this);
}

void IconButton::set_icon(const char* icon) {
    icon_ = icon;
    update();
}

void IconButton::paintEvent(QPaintEvent*) {
    const AppPalette& theme = app_palette();
    QPainter painter(this);
    painter.setOpacity(isEnabled() ? 1 : 0.4);
    draw_box(painter, rect(), kControlRadius, faded(theme.hover_fill, hover()));
    draw_icon(painter, rect(), icon_, 16, destructive_ ? theme.danger : theme.label_secondary);
}

IconToggleButton::IconToggleButton(const char* name, const char* icon, LocalizedText text)
    : ClickableWidget(name, std::move(text)), icon_(icon) {
    setCheckable(true);
    set_tooltip(this);
}

void IconToggleButton::paintEvent(QPaintEvent*) {
    const AppPalette& theme = app_palette();
    QPainter painter(this);
    painter.setOpacity(isEnabled() ? 1 : 0.4);
    const QRectF box = QRectF(rect()).adjusted(0, 1, 0, -1);
    draw_box(painter, box, kControlRadius, isChecked() ? theme.accent : faded(theme.hover_fill, hover()));
    draw_icon(painter, box, icon_, 18, isChecked() ? QColor(Qt::white) : theme.accent);
}

}  // namespace quillomar::app
