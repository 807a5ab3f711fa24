#include "app/ui/settings/settings_row.h"

#include <QPainter>

#include "app/ui/controls/common_widgets.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {

constexpr int kTileSide = 36;

IconTile::IconTile(const char* icon) : icon_(icon) { setFixedSize(kTileSide, kTileSide); }

void IconTile::paintEvent(QPaintEvent*) {
    const AppPalette& theme = app_palette();
    QPainter painter(this);
    draw_box(painter, rect(), kCardRadius, faded(theme.accent, is_dark() ? 0.22 : 0.12));
    draw_icon(painter, rect(), icon_, 18, theme.accent);
}

QHBoxLayout* settings_heading(const char* icon, Label* title, Label* subtitle, QWidget* trailing) {
    QHBoxLayout* const heading =
        row({new IconTile(icon), 12, stretched(column({kStretch, title, 2, subtitle, kStretch}))});
    if (trailing) add(*heading, {12, trailing});
    return heading;
}

SettingsRow::SettingsRow(const char* name, const char* icon, LocalizedText title, LocalizedText subtitle,
                         RowAction action, QWidget* trailing)
    : ListRow(name, title, action),
      subtitle_(new Label("", std::move(subtitle), kSmall, &AppPalette::label_secondary)) {
    subtitle_->setObjectName(QString("%1-subtitle").arg(name));
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Minimum);  // the subtitle may need two lines
    if (action == RowAction::Press && !trailing)
        trailing = new IconView("chevron-right", 12, &AppPalette::label_tertiary);
    QHBoxLayout* const heading =
        settings_heading(icon, new Label(std::move(title), kStrong), subtitle_, trailing);
    heading->setContentsMargins(16, 12, 16, 12);
    setLayout(heading);
}

}  // namespace quillomar::app
