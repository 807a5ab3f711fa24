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
        if (visible_part_) ensureWidgetVisible(visible_part_, kMargin, 0);
    });
}

void HorizontalScrollArea::keep_visible(QWidget* part) {
    if (visible_part_ == part) return;  // the user may have scrolled away from it
    visible_part_ = part;
    if (part) ensureWidgetVisible(part, kMargin, 0);
}

void HorizontalScrollArea::wheelEvent(QWheelEvent* event) {
    const QPoint delta = event->angleDelta();  // most mouse wheels turn only vertically
    const int angle = std::abs(delta.x()) > std::abs(delta.y()) ? delta.x() : delta.y();
    QScrollBar* const bar = horizontalScrollBar();
    const int before = bar->value();
    bar->setValue(before - angle / kAnglePerPixel);
    event->setAccepted(bar->value() != before);  // at the end of the row, the page is scrolled instead
}

bool HorizontalScrollArea::event(QEvent* event) {
    if (event->type() == QEvent::LayoutRequest) updateGeometry();  // the content's size has changed
    return QScrollArea::event(event);
}

}  // namespace quillomar::app
