#include "app/ui/controls/horizontal_scroll_area.h"

#include <QScrollBar>
#include <QWheelEvent>

#include "app/ui/controls/layout.h"

namespace quillomar::app {

constexpr int kAnglePerPixel = 2;  // one notch of a mouse wheel is 120

HorizontalScrollArea::HorizontalScrollArea(QWidget* content) {
    setFrameShape(NoFrame);
    setWidgetResizable(true);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setFocusPolicy(Qt::NoFocus);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    viewport()->setAutoFillBackground(false);
    setWidget(make_widget(row({content, kStretch}, {kMargin, kMargin, kMargin, kMargin})));
    widget()->setAutoFillBackground(false);
    connect(horizontalScrollBar(), &QScrollBar::rangeChanged, this, [this] {
        if (in_sight_) ensureWidgetVisible(in_sight_, kMargin, 0);
    });
}

void HorizontalScrollArea::keep_visible(QWidget* part) {
    if (in_sight_ == part) return;  // the user may have scrolled away from it
    in_sight_ = part;
    if (part) ensureWidgetVisible(part, kMargin, 0);
}

void HorizontalScrollArea::wheelEvent(QWheelEvent* event) {
    const QPoint turned = event->angleDelta();  // most mouse wheels turn only vertically
    const int way = std::abs(turned.x()) > std::abs(turned.y()) ? turned.x() : turned.y();
    QScrollBar* const bar = horizontalScrollBar();
    const int before = bar->value();
    bar->setValue(before - way / kAnglePerPixel);
    event->setAccepted(bar->value() != before);  // at the end of the row, the page is scrolled instead
}

bool HorizontalScrollArea::event(QEvent* event) {
    if (event->type() == QEvent::LayoutRequest) updateGeometry();  // the content's size has changed
    return QScrollArea::event(event);
}

}  // namespace quillomar::app
