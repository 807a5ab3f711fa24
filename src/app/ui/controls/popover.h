#pragma once

#include "app/ui/controls/overlay.h"

namespace quillomar::app {

/// The content behind a popover. Above a remote video, popovers are dark in both themes, like all controls
/// there.
enum class PopoverBackground { Page, Media };

/// Opens `content` in a panel with an arrow that points to the anchor: a rectangle in the window, or a
/// widget. The popover takes ownership of `content`, which can close it with `close_overlay(content, value)`.
QFuture<QVariant> show_popover(QWidget* context, const QRect& anchor, int width, QWidget* content,
                               PopoverBackground background = PopoverBackground::Page);
QFuture<QVariant> show_popover(QWidget* anchor, int width, QWidget* content,
                               PopoverBackground background = PopoverBackground::Page);

/// The position of a popover and its arrow in a window.
struct PopoverPosition {
    bool below;  ///< true if the popover is below the anchor
    int left;
    int arrow;  ///< middle of the arrow, measured from `left`
};
PopoverPosition popover_position(QSize window, const QRect& anchor, int width);

}  // namespace quillomar::app
