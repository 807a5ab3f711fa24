#include "app/ui/theme/palette.h"

#include <QGuiApplication>
#include <QPalette>

namespace quillomar::app {
namespace {

/// Converts a colour that is written as 0xAARRGGBB.
QColor argb(QRgb value) { return QColor::fromRgba(value); }

}  // namespace

bool is_dark() { return QGuiApplication::palette().color(QPalette::Window).lightness() < 128; }

const AppPalette& app_palette() {
    static const AppPalette light{
        .window_background = argb(0xFFECECEC),
        .surface = argb(0xFFFFFFFF),
        .sidebar = argb(0xF2F4F4F6),
        .control_fill = argb(0xFFFFFFFF),
        .track_fill = argb(0xFFEDEDED),
        .selection_fill = argb(0xFFDCEBFF),
        .hover_fill = argb(0x0A000000),
        .label_primary = argb(0xD8000000),
        .label_secondary = argb(0x8A000000),
        .label_tertiary = argb(0x42000000),
        .label_quaternary = argb(0x2E000000),
        .placeholder = argb(0x40000000),
        .separator = argb(0x19000000),
        .accent = argb(0xFF147A86),
        .success = argb(0xFF28CD41),
        .success_text = argb(0xFF188329),
        .danger = argb(0xFFFF3B30),
        .warning = argb(0xFFFF9500),
        .neutral = argb(0xFF8E8E93),
        .info = argb(0xFF59ADC4),
    };
    static const AppPalette dark{
        .window_background = argb(0xFF282829),
        .surface = argb(0xFF2A2A2C),
        .sidebar = argb(0xF21E1E20),
        .control_fill = argb(0xFF3A3A3C),
        .track_fill = argb(0xFF39393B),
        .selection_fill = argb(0xFF2E466E),
        .hover_fill = argb(0x14FFFFFF),
        .label_primary = argb(0xE6FFFFFF),
        .label_secondary = argb(0x99FFFFFF),
        .label_tertiary = argb(0x4DFFFFFF),
        .label_quaternary = argb(0x2EFFFFFF),
        .placeholder = argb(0x59FFFFFF),
        .separator = argb(0x26FFFFFF),
        .accent = argb(0xFF22A5B5),
        .success = argb(0xFF32D74B),
        .success_text = argb(0xFF32D74B),
        .danger = argb(0xFFFF453A),
        .warning = argb(0xFFFF9F0A),
        .neutral = argb(0xFF98989D),
        .info = argb(0xFF6AC4DC),
    };
    return is_dark() ? dark : light;
}

const PanelColors& panel_colors() {
    static const PanelColors light{
        .panel_background = argb(0xFFFFFFFF),
        .panel_raised = argb(0xFFFFFFFF),
        .panel_window = argb(0xFFECECEC),
        .panel_subtle = argb(0xFFF6F6F6),
        .panel_text_primary = argb(0xD8000000),
        .panel_text_secondary = argb(0x99000000),
        .panel_text_tertiary = argb(0x60000000),
        .panel_text_quaternary = argb(0x3D000000),
        .panel_separator = argb(0x19000000),
        .panel_selection = argb(0xFFDCEBFF),
    };
    static const PanelColors dark{
        .panel_background = argb(0xFF2A2A2C),
        .panel_raised = argb(0xFF3A3A3C),
        .panel_window = argb(0xFF282829),
        .panel_subtle = argb(0xFF2A2A2C),
        .panel_text_primary = argb(0xE6FFFFFF),
        .panel_text_secondary = argb(0x99FFFFFF),
        .panel_text_tertiary = argb(0x4DFFFFFF),
        .panel_text_quaternary = argb(0x2EFFFFFF),
        .panel_separator = argb(0x26FFFFFF),
        .panel_selection = argb(0xFF2E466E),
    };
    return is_dark() ? dark : light;
}

QColor ThemeColor::now() const {
    if (app_) return app_palette().*app_;
    if (panel_) return panel_colors().*panel_;
    return is_dark() ? dark_ : light_;
}

QColor mixed(const QColor& from, const QColor& to, double fraction) {
    const double alpha = from.alphaF() + (to.alphaF() - from.alphaF()) * fraction;
    if (alpha <= 0) return Qt::transparent;
    // Each colour is weighted by its opacity. Otherwise, a colour that fades out would turn black on the way.
    const double share = to.alphaF() * fraction / alpha;
    const auto between = [&](float a, float b) { return static_cast<float>(a + (b - a) * share); };
    return QColor::fromRgbF(between(from.redF(), to.redF()), between(from.greenF(), to.greenF()),
                            between(from.blueF(), to.blueF()), static_cast<float>(alpha));
}

QColor faded(QColor colour, double alpha) {
    colour.setAlphaF(static_cast<float>(colour.alphaF() * alpha));
    return colour;
}

QColor blended_over(const QColor& colour, const QColor& below) {
    QColor opaque = colour;
    opaque.setAlphaF(1);
    return mixed(below, opaque, colour.alphaF());
}

}  // namespace quillomar::app
