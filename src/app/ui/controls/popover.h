#pragma once

#include "app/ui/controls/layer.h"

namespace quillomar::app {

/// What a popover lies on. Over a remote picture it is dark in both themes, like all that floats there.
enum class PopoverGround { Page, Media };

/// Opens `content` in a panel with an arrow at the anchor, a rectangle of the window, or the widget itself.
/// It belongs to the popover from now on, and closes it by `close_layer(content, value)`.
QFuture<QVariant> show_popover(QWidget* context, const QRect& anchor, int width, QWidget* content,
                               PopoverGround ground = PopoverGround::Page);
QFuture<QVariant> show_popover(QWidget* anchor, int width, QWidget* content,
                               PopoverGround ground = PopoverGround::Page);

/// Where a popover and its arrow stand in a window.
struct PopoverPlace {
    bool below;  ///< the anchor
    int left;
    int arrow;  ///< the middle of the arrow, from the left edge
};
PopoverPlace popover_place(QSize window, const QRect& anchor, int width);

}  // namespace quillomar::app
