#include "app/ui/session/session_menu_row.h"

#include <QPainter>

#include "app/ui/session/toolbar_button.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {

SessionMenuRow::SessionMenuRow(const QString& name, const char* icon, LocalizedText text, bool active)
    : ClickableWidget("", std::move(text), kInnerRadius, 0), icon_(icon), active_(active) {
    setObjectName(name);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
}

void SessionMenuRow::paintEvent(QPaintEvent*) {
    constexpr int kEdge = 12, kIcon = 16, kGap = 12;
    const QColor colour = active_ ? kMediaAccent : kMediaForeground;
    QPainter painter(this);
    if (hovered() || hasFocus()) draw_box(painter, rect(), kInnerRadius, kMediaHover);
    if (icon_) draw_icon(painter, QRectF(kEdge, 0, kIcon, height()), icon_, kIcon, colour);
    const int left = kEdge + kIcon + kGap;
    draw_text(painter, QRectF(left, 0, width() - left, height()), text(), kBody, colour);
}

}  // namespace quillomar::app
