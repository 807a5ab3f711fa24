#include "app/ui/controls/sideways.h"

#include <QEvent>

#include "app/ui/controls/layout.h"

namespace quillomar::app {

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
}

bool Sideways::event(QEvent* event) {
    if (event->type() == QEvent::LayoutRequest) updateGeometry();  // the content has grown or shrunk
    return QScrollArea::event(event);
}

}  // namespace quillomar::app
