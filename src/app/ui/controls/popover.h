#pragma once

#include "app/ui/controls/layer.h"

namespace quillomar::app {

/// Opens `content` in a panel with an arrow at the anchor, a rectangle of the window, or the widget itself.
/// It belongs to the popover from now on, and closes it by `close_layer(content, value)`.
QFuture<QVariant> show_popover(QWidget* context, const QRect& anchor, int width, QWidget* content);
QFuture<QVariant> show_popover(QWidget* anchor, int width, QWidget* content);

/// Where a popover and its arrow stand in a window.
struct PopoverPlace {
    bool below;  ///< the anchor
    int left;
    int arrow;  ///< the middle of the arrow, from the left edge
};
PopoverPlace popover_place(QSize window, const QRect& anchor, int width);

}  // namespace quillomar::app
