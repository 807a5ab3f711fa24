#include "app/ui/controls/sideways.h"

#include <QScrollBar>
#include <QWheelEvent>

#include "app/ui/controls/layout.h"

namespace quillomar::app {

constexpr int kAnglePerPixel = 2;  // one notch of a mouse wheel is 120

Sideways::Sideways(QWidget* content) {
    setFrameShape(NoFrame);
    setWidgetResizable(true);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setFocusPolicy(Qt::NoFocus);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    viewport()->setAutoFillBackground(false);
    setWidget(box(row({content, kStretch}, {kRoom, kRoom, kRoom, kRoom})));
    widget()->setAutoFillBackground(false);
    connect(horizontalScrollBar(), &QScrollBar::rangeChanged, this, [this] {
        if (in_sight_) ensureWidgetVisible(in_sight_, kRoom, 0);
    });
}

void Sideways::keep_in_sight(QWidget* part) {
    if (in_sight_ == part) return;  // the user may have scrolled away from it
    in_sight_ = part;
    if (part) ensureWidgetVisible(part, kRoom, 0);
}

void Sideways::wheelEvent(QWheelEvent* event) {
    const QPoint turned = event->angleDelta();  // most mouse wheels turn only vertically
    const int way = std::abs(turned.x()) > std::abs(turned.y()) ? turned.x() : turned.y();
    QScrollBar* const bar = horizontalScrollBar();
    const int before = bar->value();
    bar->setValue(before - way / kAnglePerPixel);
    event->setAccepted(bar->value() != before);  // at the end of the row, the page is scrolled instead
}

bool Sideways::event(QEvent* event) {
    if (event->type() == QEvent::LayoutRequest) updateGeometry();  // the content's size has changed
    return QScrollArea::event(event);
}

}  // namespace quillomar::app
