#pragma once

#include <QRect>
#include <QString>
#include <optional>
#include <vector>

#include "base/json_record.h"

class QWidget;

/// The position of the main window, which is saved for the next start.
namespace quillomar::app {

struct WindowGeometry {
    /// X, y, width and height while the window is neither maximized nor in full screen.
    std::vector<int> frame = {};
    bool is_zoomed = false;
    bool is_fullscreen = false;
    JSON_RECORD(WindowGeometry, or_default(frame), or_default(camel(is_zoomed)),
                or_default(camel(is_fullscreen)))
};

/// Moves and shrinks a saved frame so that it fits on the screen that contains most of it. The screens may
/// have changed since it was saved. Returns std::nullopt if the frame is on none of them.
std::optional<QRect> fitting_window_frame(const QRect& frame, const std::vector<QRect>& screens);

/// Returns the frame for the first start: in the middle, with 85 % of the screen's size including the title
/// bar, but at least 1200 by 800 pixels if the screen is large enough.
QRect default_large_window_frame(const QRect& screen);

}  // namespace quillomar::app
