#include "app/ui/controls/icon_button.h"

#include <QPainter>

#include "app/ui/controls/tip.h"
#include "app/ui/look/drawing.h"

namespace quillomar::app {

IconButton::IconButton(const char* name, const char* icon, Words words, bool destructive)
    : Pressable(name, std::move(words), kControlRadius, 2), icon_(icon), destructive_(destructive) {
    set_tip(this);
}

void IconButton::set_icon(const char* icon) {
    icon_ = icon;
    update();
}

void IconButton::paintEvent(QPaintEvent*) {
    const AppPalette& look = app_palette();
    QPainter painter(this);
    painter.setOpacity(isEnabled() ? 1 : 0.4);
    draw_box(painter, rect(), kControlRadius, faded(look.hover_fill, hover()));
    draw_icon(painter, rect(), icon_, 16, destructive_ ? look.danger : look.label_secondary);
}

IconToggleButton::IconToggleButton(const char* name, const char* icon, Words words)
    : Pressable(name, std::move(words)), icon_(icon) {
    setCheckable(true);
    set_tip(this);
}

void IconToggleButton::paintEvent(QPaintEvent*) {
    const AppPalette& look = app_palette();
    QPainter painter(this);
    painter.setOpacity(isEnabled() ? 1 : 0.4);
    const QRectF box = QRectF(rect()).adjusted(0, 1, 0, -1);
    draw_box(painter, box, kControlRadius, isChecked() ? look.accent : faded(look.hover_fill, hover()));
    draw_icon(painter, box, icon_, 18, isChecked() ? QColor(Qt::white) : look.accent);
}

}  // namespace quillomar::app
