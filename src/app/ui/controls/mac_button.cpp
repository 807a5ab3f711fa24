#include "app/ui/controls/mac_button.h"

#include <QPainter>
#include <cmath>

#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr double kIcon = 14;
constexpr double kIconGap = 6;
constexpr QColor kPressedAccent{0x0F, 0x5C, 0x66};

}  // namespace

MacButton::MacButton(const char* name, LocalizedText text, MacButtonVariant variant, MacButtonSize size,
                     const char* icon)
    : ClickableWidget(name, std::move(text)), variant_(variant), size_(size), icon_(icon), spinner_(this) {}

void MacButton::set_busy(bool busy) {
    busy_ = busy;
    spinner_.set_spinning(busy);
    set_enabled_keeping_focus(ready_ && !busy_);
}

void MacButton::set_ready(bool ready) {
    ready_ = ready;
    set_enabled_keeping_focus(ready_ && !busy_);
}

void MacButton::set_variant(MacButtonVariant variant) {
    variant_ = variant;
    update();
}

QSize MacButton::sizeHint() const {
    const int height = size_ == MacButtonSize::Small ? 22 : size_ == MacButtonSize::Regular ? 28 : 32;
    const double edge = size_ == MacButtonSize::Small ? 10 : 14;
    const double icon = icon_ ? kIcon + kIconGap : 0;
    return {static_cast<int>(std::ceil(2 * edge + icon + text_width(text(), kStrong))), height};
}

QColor MacButton::fill() const {
    const AppPalette& theme = app_palette();
    const auto between = [&](const QColor& rest, const QColor& hovered, const QColor& pressed) {
        return mixed(mixed(rest, hovered, hover()), pressed, press());
    };
    switch (variant_) {
        case MacButtonVariant::Accent: return between(theme.accent, theme.accent, kPressedAccent);
        case MacButtonVariant::Secondary:
            return between(theme.control_fill, blended_over(theme.hover_fill, theme.control_fill),
                           theme.hover_fill);
        case MacButtonVariant::Plain:
            return between(Qt::transparent, blended_over(theme.hover_fill, theme.surface), theme.hover_fill);
        case MacButtonVariant::Destructive: break;
    }
    return theme.danger;
}

QColor MacButton::foreground() const {
    switch (variant_) {
        case MacButtonVariant::Secondary: return app_palette().label_primary;
        case MacButtonVariant::Plain: return app_palette().accent;
        default: return Qt::white;
    }
}

void MacButton::paintEvent(QPaintEvent*) {
    const AppPalette& theme = app_palette();
    const bool outlined = variant_ == MacButtonVariant::Secondary || variant_ == MacButtonVariant::Plain;
    QPainter painter(this);
    painter.setOpacity(isEnabled() ? 1 : 0.4);
    if (outlined && shows_focus())
        draw_box(painter, rect(), kControlRadius, fill(), theme.accent, 1.5);
    else
        draw_box(painter, rect(), kControlRadius, fill(),
                 variant_ == MacButtonVariant::Secondary ? theme.separator : QColor(Qt::transparent));

    if (busy_) {
        QRectF wheel(0, 0, kIcon, kIcon);
        wheel.moveCenter(QRectF(rect()).center());
        return spinner_.draw(painter, wheel, foreground());
    }
    const double icon = icon_ ? kIcon + kIconGap : 0;
    const double width = std::min(icon + text_width(text(), kStrong), static_cast<double>(this->width()));
    const QRectF content((this->width() - width) / 2, 0, width, height());
    if (icon_) draw_icon(painter, QRectF(content.left(), 0, kIcon, height()), icon_, kIcon, foreground());
    draw_text(painter, content.adjusted(icon, 0, 1, 0), text(), kStrong, foreground());
}

}  // namespace quillomar::app
