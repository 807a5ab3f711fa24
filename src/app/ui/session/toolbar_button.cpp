#include "app/ui/session/toolbar_button.h"

#include <QPainter>
#include <cmath>

#include "app/ui/controls/tooltip.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr int kHeight = 26;
constexpr int kIcon = 14;
constexpr int kEdge = 11;
constexpr int kGap = 7;

}  // namespace

ToolbarButton::ToolbarButton(const char* name, const char* icon, LocalizedText label, Kind kind)
    : ClickableWidget(name, std::move(label), kHeight / 2.0, 2), icon_(icon), kind_(kind) {}

void ToolbarButton::set_icon(const char* icon) {
    if (std::exchange(icon_, icon) != icon) update();
}

void ToolbarButton::set_active(bool active) {
    if (std::exchange(active_, active) != active) update();
}

void ToolbarButton::set_label_shown(bool shown) {
    if (std::exchange(label_shown_, shown) == shown) return;
    if (!shown) set_tooltip(this);
    updateGeometry();
    update();
}

QSize ToolbarButton::sizeHint() const {
    const double label = label_shown_ ? kGap + text_width(text(), kBody) : 0;
    return {static_cast<int>(std::ceil(2 * kEdge + kIcon + label)), kHeight};
}

void ToolbarButton::paintEvent(QPaintEvent*) {
    const bool danger = kind_ == Kind::Danger;
    const QColor colour = danger ? kMediaDanger : active_ ? kMediaAccent : kMediaForeground;
    const double light = 0.08 * hover() + 0.06 * press();
    QPainter painter(this);
    painter.setOpacity(isEnabled() ? 1 : 0.45);
    if (danger || active_) draw_box(painter, rect(), kHeight / 2.0, faded(colour, danger ? 0.25 : 0.22));
    if (light > 0) draw_box(painter, rect(), kHeight / 2.0, faded(Qt::white, light));
    draw_icon(painter, QRectF(kEdge, 0, kIcon, height()), icon_, kIcon, colour);
    if (label_shown_) {
        const int left = kEdge + kIcon + kGap;
        draw_text(painter, QRectF(left, 0, width() - left, height()), text(), kBody, colour);
    }
}

}  // namespace quillomar::app
