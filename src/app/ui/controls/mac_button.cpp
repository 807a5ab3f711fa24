#include "app/ui/controls/mac_button.h"

#include <QPainter>
#include <cmath>

#include "app/ui/look/drawing.h"

namespace quillomar::app {
namespace {

constexpr double kIcon = 14;
constexpr double kIconGap = 6;
constexpr QColor kPressedAccent{0x0F, 0x5C, 0x66};

}  // namespace

MacButton::MacButton(const char* name, Words words, MacButtonVariant variant, MacButtonSize size,
                     const char* icon)
    : Pressable(name, std::move(words)), variant_(variant), size_(size), icon_(icon), wheel_(this) {}

void MacButton::set_busy(bool busy) {
    busy_ = busy;
    wheel_.turn(busy);
    set_usable(ready_ && !busy_);
}

void MacButton::set_ready(bool ready) {
    ready_ = ready;
    set_usable(ready_ && !busy_);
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
    const AppPalette& look = app_palette();
    const auto between = [&](const QColor& rest, const QColor& hovered, const QColor& pressed) {
        return mixed(mixed(rest, hovered, hover()), pressed, press());
    };
    switch (variant_) {
        case MacButtonVariant::Accent: return between(look.accent, look.accent, kPressedAccent);
        case MacButtonVariant::Secondary:
            return between(look.control_fill, laid_over(look.hover_fill, look.control_fill), look.hover_fill);
        case MacButtonVariant::Plain:
            return between(Qt::transparent, laid_over(look.hover_fill, look.surface), look.hover_fill);
        case MacButtonVariant::Destructive: break;
    }
    return look.danger;
}

QColor MacButton::ink() const {
    switch (variant_) {
        case MacButtonVariant::Secondary: return app_palette().label_primary;
        case MacButtonVariant::Plain: return app_palette().accent;
        default: return Qt::white;
    }
}

void MacButton::paintEvent(QPaintEvent*) {
    const AppPalette& look = app_palette();
    const bool outlined = variant_ == MacButtonVariant::Secondary || variant_ == MacButtonVariant::Plain;
    QPainter painter(this);
    painter.setOpacity(isEnabled() ? 1 : 0.4);
    if (outlined && focus_shown())
        draw_box(painter, rect(), kControlRadius, fill(), look.accent, 1.5);
    else
        draw_box(painter, rect(), kControlRadius, fill(),
                 variant_ == MacButtonVariant::Secondary ? look.separator : QColor(Qt::transparent));

    if (busy_) {
        QRectF wheel(0, 0, kIcon, kIcon);
        wheel.moveCenter(QRectF(rect()).center());
        return wheel_.draw(painter, wheel, ink());
    }
    const double icon = icon_ ? kIcon + kIconGap : 0;
    const double width = std::min(icon + text_width(text(), kStrong), static_cast<double>(this->width()));
    const QRectF content((this->width() - width) / 2, 0, width, height());
    if (icon_) draw_icon(painter, QRectF(content.left(), 0, kIcon, height()), icon_, kIcon, ink());
    draw_text(painter, content.adjusted(icon, 0, 1, 0), text(), kStrong, ink());
}

}  // namespace quillomar::app
