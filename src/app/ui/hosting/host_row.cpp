#include "app/ui/hosting/host_row.h"

#include <QPainter>

#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr double kRadius = 10;
constexpr int kSign = 19;

}  // namespace

HostRow::HostRow(const char* name, const char* icon, LocalizedText title, LocalizedText subtitle)
    : ClickableWidget(name, title, kRadius),
      icon_(new IconView(icon, kSign)),
      subtitle_(new Label({}, kCaption, &AppPalette::label_secondary)) {
    subtitle_->setObjectName(QString("%1-subtitle").arg(name));
    subtitle_->set_text(std::move(subtitle));
    QSizePolicy policy(QSizePolicy::Preferred, QSizePolicy::Minimum);
    policy.setHeightForWidth(true);
    setSizePolicy(policy);
    setLayout(row({icon_, 12, stretched(column({new Label(std::move(title), kStrong), 2, subtitle_}))},
                  {8, 8, 8, 8}));
}

void HostRow::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    draw_box(painter, rect(), kRadius, faded(app_palette().hover_fill, std::max(hover(), press())));
}

}  // namespace quillomar::app
