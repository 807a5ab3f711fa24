#include "app/ui/controls/common_widgets.h"

#include <QPainter>
#include <cmath>

#include "app/core/common/common_texts.h"
#include "app/ui/controls/layout.h"
#include "app/ui/theme/drawing.h"
#include "app/ui/theme/glyphs.h"

namespace quillomar::app {

AppLogo::AppLogo(int side) { setFixedSize(side, side); }

void AppLogo::paintEvent(QPaintEvent*) {
    QPainter(this).drawPixmap(rect(), app_logo_pixmap(qRound(width() * devicePixelRatioF())));
}

IconView::IconView(const char* icon, int size, ThemeColor colour) : icon_(icon), colour_(colour) {
    setFixedSize(size, size);
}

void IconView::set_icon(const char* icon, ThemeColor colour) {
    icon_ = icon;
    colour_ = colour;
    update();
}

void IconView::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    draw_icon(painter, rect(), icon_, width(), colour_.now());
}

PlatformLogo::PlatformLogo(DeviceOs platform, int side, ThemeColor colour)
    : platform_(platform), colour_(colour) {
    setFixedSize(side, side);
}

void PlatformLogo::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    draw_platform_logo(painter, rect(), platform_, colour_.now());
}

namespace {

const ThemeColor kAlarm(QColor(0xB9, 0x1C, 0x1C), QColor(0xFF, 0x6B, 0x62));

}  // namespace

AlertPill::AlertPill(const char* name, LocalizedText text)
    : Label(name, std::move(text), {12, kSemibold}, kAlarm) {
    setContentsMargins(10, 8, 10, 8);
}

void AlertPill::paintEvent(QPaintEvent* event) {
    {
        QPainter painter(this);
        draw_tinted_box(painter, rect(), kControlRadius, kAlarm.now(), 20 / 255.0, 70 / 255.0);
    }
    Label::paintEvent(event);
}

DisplayIdText::DisplayIdText(const QString& display_id)
    : Label("device-display-id-value", LocalizedText(display_id), {22, 800, true, 1.8},
            &PanelColors::panel_text_primary) {
    set_lines(1);
}

ActionChip::ActionChip(const char* name, const char* icon, LocalizedText text)
    : ClickableWidget(name, std::move(text), 8), icon_(icon) {}

QSize ActionChip::sizeHint() const {
    return {static_cast<int>(std::ceil(8 + 15 + 6 + text_width(text(), {12, 700}) + 10)), 26};
}

void ActionChip::paintEvent(QPaintEvent*) {
    const PanelColors& theme = panel_colors();
    QPainter painter(this);
    painter.setOpacity(isEnabled() ? 1 : 0.4);
    draw_box(painter, rect(), kCardRadius, faded(app_palette().hover_fill, hover()), theme.panel_separator,
             1);
    draw_icon(painter, QRectF(8, 0, 15, height()), icon_, 15, theme.panel_text_secondary);
    draw_text(painter, QRectF(29, 0, width() - 29, height()), text(), {12, 700}, theme.panel_text_secondary);
}

LargeRetryButton::LargeRetryButton(const char* name) : ClickableWidget(name, kRetry) {}

QSize LargeRetryButton::sizeHint() const {
    return {static_cast<int>(std::ceil(52 + text_width(text(), kTitle))), 48};
}

void LargeRetryButton::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setOpacity(isEnabled() ? 1 : 0.4);
    draw_box(painter, rect(), kControlRadius, QColor(0x14, 0x7A, 0x86));
    draw_text(painter, rect(), text(), kTitle, Qt::white, Qt::AlignHCenter);
}

}  // namespace quillomar::app
