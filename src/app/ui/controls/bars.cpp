#include "app/ui/controls/bars.h"

#include <QPainter>

#include "app/ui/controls/containers.h"
#include "app/ui/controls/icon_button.h"
#include "app/ui/controls/label.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {

TopBar::TopBar(const char* name, LocalizedText title, const std::vector<QWidget*>& actions) {
    static constexpr Text kBack{u"Back", u"返回", u"返回"};
    setObjectName(name);
    setFixedHeight(52);
    auto* const back = new IconButton("", "arrow-left", kBack);
    back->setObjectName(QString("%1-back").arg(name));
    connect(back, &QAbstractButton::clicked, this, &TopBar::back);
    auto* const text = new Label(std::move(title), kTitle);
    text->set_lines(1);
    QHBoxLayout* const content = row({back, 8, text, kStretch}, {12, 0, 12, 0});
    for (QWidget* const action : actions) add(*content, {4, action});
    setLayout(content);
}

void TopBar::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), app_palette().window_background);
    const double line = hairline(painter);
    painter.fillRect(QRectF(0, height() - line, width(), line), app_palette().separator);
}

SideRail::SideRail(const std::vector<LayoutItem>& upper, const std::vector<LayoutItem>& lower) {
    setFixedWidth(76);
    setLayout(column({column(upper, {8, 14, 8, 0}), kStretch, new Divider, column(lower, {8, 8, 8, 8})}));
}

void SideRail::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(),
                     blended_over(faded(app_palette().sidebar, 0.78), app_palette().window_background));
    const double line = hairline(painter);
    painter.fillRect(QRectF(width() - line, 0, line, height()), app_palette().separator);
}

}  // namespace quillomar::app
