#include "app/ui/controls/app_switch.h"

#include <QPainter>

#include "app/ui/theme/drawing.h"

namespace quillomar::app {

AppSwitch::AppSwitch(const char* name, LocalizedText text)
    : ClickableWidget(name, std::move(text), 11), knob_position_(this, 140, cubic_bezier(0, 0, 0.58, 1)) {
    setCheckable(true);
}

void AppSwitch::set_on(bool on) {
    setChecked(on);
    knob_position_.animate_to(on ? 1 : 0);
}

void AppSwitch::paintEvent(QPaintEvent*) {
    const AppPalette& theme = app_palette();
    QPainter painter(this);
    painter.setOpacity(isEnabled() ? 1 : 0.4);
    draw_box(painter, rect(), 11, mixed(theme.track_fill, theme.accent, knob_position_),
             mixed(theme.separator, Qt::transparent, knob_position_));
    const QRectF thumb(2 + 16 * knob_position_, 2, 18, 18);
    draw_box(painter, thumb.translated(0, 1), 9, QColor(0, 0, 0, 30));
    draw_box(painter, thumb, 9, Qt::white);
}

}  // namespace quillomar::app
