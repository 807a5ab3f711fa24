#include "app/ui/session/session_menu_row.h"

#include <QPainter>

#include "app/ui/look/drawing.h"
#include "app/ui/session/toolbar_button.h"

namespace quillomar::app {

SessionMenuRow::SessionMenuRow(const QString& name, const char* icon, Words words, bool active)
    : Pressable("", std::move(words), kInnerRadius, 0), icon_(icon), active_(active) {
    setObjectName(name);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
}

void SessionMenuRow::paintEvent(QPaintEvent*) {
    constexpr int kEdge = 12, kIcon = 16, kGap = 12;
    const QColor ink = active_ ? kMediaAccent : kMediaInk;
    QPainter painter(this);
    if (hovered() || hasFocus()) draw_box(painter, rect(), kInnerRadius, kMediaHover);
    if (icon_) draw_icon(painter, QRectF(kEdge, 0, kIcon, height()), icon_, kIcon, ink);
    const int left = kEdge + kIcon + kGap;
    draw_text(painter, QRectF(left, 0, width() - left, height()), text(), kBody, ink);
}

}  // namespace quillomar::app
