#include "app/ui/controls/platform_filter_chip.h"

#include <QPainter>
#include <cmath>

#include "app/ui/theme/drawing.h"
#include "app/ui/theme/glyphs.h"

namespace quillomar::app {
namespace {

constexpr double kEdge = 10;
constexpr double kLogo = 13;
constexpr double kLogoGap = 5;
constexpr TextStyle kChosen{10, kSemibold};

}  // namespace

PlatformFilterChip::PlatformFilterChip(const char* name, LocalizedText label, DeviceOs platform)
    : ClickableWidget(name, std::move(label)), platform_(platform) {
    setCheckable(true);
}

void PlatformFilterChip::set_count(int count) {
    count_ = count;
    setAccessibleName(shown());
    updateGeometry();
    update();
}

QString PlatformFilterChip::shown() const { return QString("%1  %2").arg(text()).arg(count_); }

QSize PlatformFilterChip::sizeHint() const {
    const double logo = platform_ == DeviceOs::All ? 0 : kLogo + kLogoGap;
    return {static_cast<int>(std::ceil(2 * kEdge + logo + text_width(shown(), kChosen))), 24};
}

void PlatformFilterChip::paintEvent(QPaintEvent*) {
    const AppPalette& theme = app_palette();
    QPainter painter(this);
    if (isChecked()) draw_box(painter, rect(), kControlRadius, theme.selection_fill);
    double x = kEdge;
    if (platform_ != DeviceOs::All) {
        draw_platform_logo(painter, {x, 0, kLogo, static_cast<double>(height())}, platform_,
                           isChecked() ? theme.accent : theme.label_secondary);
        x += kLogo + kLogoGap;
    }
    draw_text(painter, {x, 0, width() - x, static_cast<double>(height())}, shown(),
              isChecked() ? kChosen : kCaption, isChecked() ? theme.label_primary : theme.label_secondary);
}

}  // namespace quillomar::app
