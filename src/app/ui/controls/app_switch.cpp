#include "app/ui/controls/app_switch.h"

#include <QPainter>

#include "app/ui/look/drawing.h"

namespace quillomar::app {

AppSwitch::AppSwitch(const char* name, Words words)
    : Pressable(name, std::move(words), 11), place_(this, 140, cubic(0, 0, 0.58, 1)) {
    setCheckable(true);
}

void AppSwitch::set_on(bool on) {
    setChecked(on);
    place_.to(on ? 1 : 0);
}

void AppSwitch::paintEvent(QPaintEvent*) {
    const AppPalette& look = app_palette();
    QPainter painter(this);
    painter.setOpacity(isEnabled() ? 1 : 0.4);
    draw_box(painter, rect(), 11, mixed(look.track_fill, look.accent, place_),
             mixed(look.separator, Qt::transparent, place_));
    const QRectF thumb(2 + 16 * place_, 2, 18, 18);
    draw_box(painter, thumb.translated(0, 1), 9, QColor(0, 0, 0, 30));
    draw_box(painter, thumb, 9, Qt::white);
}

}  // namespace quillomar::app
